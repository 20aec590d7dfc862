import type { PermissionRuleValue } from '@anthropic-ai/claude-agent-sdk/core'
import { coversRule } from '@main/projects'
import { mayAllowForAll } from '@main/projects/workflow'
import { toRuleText } from './allow-rules'

const PACKAGE_MANAGER = String.raw`(?:npm|pnpm(?: -r| (?:-F|--filter)[ =][\w@/.-]+)?|yarn|bun)`
const SCRIPT = String.raw`(?:build|(?:check|format|lint|test|typecheck)(?::[\w:-]+)?)`
const CHECKER = '(?:eslint|jest|prettier|tsc|vitest)'

/** With any arguments, these install a project's packages in its folder, build, test or lint. */
const ROUTINE = [
  `${PACKAGE_MANAGER} (?:ci|install|(?:run )?${SCRIPT})`,
  `(?:npx|bunx|(?:pnpm|yarn)(?: exec)?) ${CHECKER}`,
  'go (?:build|mod download|test|vet)',
  'cargo (?:build|check|clippy|fmt|test)',
  String.raw`(?:uv run |(?:\.venv/bin/)?(?:python3? -m )?)(?:black|flake8|mypy|pre[-_]commit run|pytest|ruff (?:check|format))`,
  String.raw`(?:uv run |\.venv/bin/)?python3? manage\.py test`,
  // Another pip may install into an environment that the user works with.
  String.raw`\.venv/bin/(?:python3? -m )?pip3? install`,
  'uv sync',
  'golangci-lint run',
  'dotnet (?:build|test)',
  'node --test',
]
/** These only without arguments: `make test deploy` and `yarn deploy` do something else as well. */
const ROUTINE_ALONE = [
  'make (?:build|check|lint|test)',
  String.raw`(?:\./gradlew|\./mvnw|mvn) (?:build|check|test|verify)`,
  'tox',
  'yarn',
  String.raw`python3? -m venv (?:--[\w-]+ )*\.venv`,
]

const COMMANDS = new RegExp(
  String.raw`(?<![^\s;&|(])(?:(${ROUTINE.join('|')})|(${ROUTINE_ALONE.join('|')}))(?![^\s;&|)<>])`,
  'g',
)

const listRoutine = (command: unknown) =>
  Array.from(`${command}`.matchAll(COMMANDS), ([, any, alone]) => (any ? `${any} *` : `${alone}`))

/**
 * Claude Code suggests a rule for exactly `pytest tests/test_cart.py`, with which it would ask again for each other file.
 * Routine commands are allowed with any arguments instead.
 */
export function allowAnyArguments(rules: PermissionRuleValue[], { command }: Record<string, unknown>) {
  const routine = listRoutine(command).map((ruleContent) => ({ toolName: 'Bash', ruleContent }))
  return rules.map((rule) => routine.find((known) => coversRule(toRuleText(known), toRuleText(rule))) ?? rule)
}

/**
 * Of the rules that "Always allow" adds for a command, those that all agents of the project may get, also the ones that
 * nobody watches. For `pnpm run lint`, Claude Code suggests "Bash(pnpm run *)", which would also allow `pnpm run deploy`:
 * then it is "Bash(pnpm run lint *)".
 */
export function routineRules(rules: string[], command: string): string[] {
  const routine = listRoutine(command).map((text) => `Bash(${text})`)
  const found = rules.flatMap((rule) =>
    routine.flatMap((known) => {
      if (coversRule(known, rule)) return [rule]
      return coversRule(rule, known) ? [known] : []
    }),
  )
  return [...new Set(found)]
}

/** The routine rules of a call, if the project's local settings can take them. */
export async function findSharedRules(
  projectDirectory: string | undefined,
  rules: string[],
  input: unknown,
): Promise<string[]> {
  const { command } = Object(input)
  const routine = typeof command === 'string' ? routineRules(rules, command) : []
  return projectDirectory && routine.length > 0 && (await mayAllowForAll(projectDirectory)) ? routine : []
}
