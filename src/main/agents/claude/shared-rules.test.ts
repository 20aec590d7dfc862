import { expect, it } from 'vitest'
import { allowAnyArguments, routineRules } from './shared-rules'

// The rules are those that Claude Code 2.1.358 suggests.
it.each([
  { command: 'go test ./... 2>&1 | tail -5', rules: ['Bash(go test *)'] },
  { command: 'cd web && pnpm install', rules: ['Bash(pnpm install *)'] },
  { command: 'npx tsc --noEmit', rules: ['Bash(npx tsc *)'] },
  { command: '.venv/bin/python -m pytest tests', rules: ['Bash(.venv/bin/python -m pytest tests)'] },
  { command: 'yarn', rules: ['Bash(yarn)'] },
  { command: 'python3 -m venv .venv', rules: ['Bash(python3 -m venv .venv)'] },
  { command: '.venv/bin/pip install -e .', rules: ['Bash(.venv/bin/pip install *)'] },
  { command: 'pre-commit run --all-files', rules: ['Bash(pre-commit run *)'] },
  // Only a part of what these allow.
  { command: 'pnpm run test:unit', rules: ['Bash(pnpm run *)'], shared: ['Bash(pnpm run test:unit *)'] },
  { command: 'uv run pytest -x', rules: ['Bash(uv run *)'], shared: ['Bash(uv run pytest *)'] },
  { command: './gradlew test publish', rules: ['Bash(./gradlew test *)'], shared: ['Bash(./gradlew test)'] },
  { command: 'make test deploy', rules: ['Bash(make test *)'], shared: ['Bash(make test)'] },
  {
    command: 'go build; kubectl get pods',
    rules: ['Bash(go build *)', 'Bash(kubectl get *)'],
    shared: ['Bash(go build *)'],
  },
  ...[
    { command: 'pnpm run deploy', rules: ['Bash(pnpm run *)'] },
    { command: 'npm run build:publish', rules: ['Bash(npm run *)'] },
    { command: 'yarn deploy', rules: ['Bash(yarn deploy *)'] },
    { command: 'go run .', rules: ['Bash(go run *)'] },
    { command: 'npx cowsay', rules: ['Bash(npx cowsay *)'] },
    { command: 'make install', rules: ['Bash(make install *)'] },
    { command: 'pip install -e .', rules: ['Bash(pip install *)'] },
    { command: 'python3 -m venv --clear ..', rules: ['Bash(python3 -m venv --clear ..)'] },
    { command: 'python manage.py flush', rules: ['Bash(python manage.py flush)'] },
    { command: 'pnpm -r publish', rules: ['Bash(pnpm -r publish)'] },
    { command: 'pre-commit install', rules: ['Bash(pre-commit install)'] },
    { command: 'git commit -m "Run go test"', rules: ['Bash(git commit *)'] },
    { command: 'pytest; rm -rf ~', rules: ['Bash(pytest; rm -rf ~)'] },
    { command: 'pytest $(rm -rf ~)', rules: [String.raw`Bash(pytest $\(rm -rf ~\))`] },
    { command: 'rm -rf ../x', rules: ['Bash(rm -rf ../x)', 'Edit(//work/**)'] },
  ].map((one) => ({ ...one, shared: [] })),
])('gives all agents $shared for an allowed "$command"', ({ command, rules, shared = rules }) => {
  expect(routineRules(rules, command)).toEqual(shared)
})

it.each([
  { suggested: 'pytest tests/test_cart.py -q', rule: 'pytest *' },
  { suggested: '.venv/bin/python -m pytest tests', rule: '.venv/bin/python -m pytest *' },
  { suggested: 'python manage.py test shop', rule: 'python manage.py test *' },
  { suggested: 'pnpm --filter @shop/web test', rule: 'pnpm --filter @shop/web test *' },
  { suggested: 'pnpm -r build', rule: 'pnpm -r build *' },
  ...['pytest; rm -rf ~', 'rm -rf tests', 'make test deploy'].map((rule) => ({ suggested: rule, rule })),
])('offers to always allow "$rule" for "$suggested"', ({ suggested, rule }) => {
  const rules = [{ toolName: 'Bash', ruleContent: suggested }]
  expect(allowAnyArguments(rules, { command: suggested })).toEqual([{ toolName: 'Bash', ruleContent: rule }])
})
