import { expect, it } from 'vitest'
import { ShellType } from '../schema/havrindel/v1/repository_window_pb'
import {
  agentModelLabel,
  modelProviderLabel,
  resolveEffectiveModel,
  resolveRoleModel,
  resolveShellType,
  serializeModelPreference,
} from './model-choice'

it.each([
  [serializeModelPreference('Anthropic', 'claude-opus-4-8'), 'sdk', [ShellType.CLAUDE_SDK, 'Opus 4.8', 'Claude']],
  [serializeModelPreference('mistral', 'large'), 'cli_chat', [ShellType.OPENCODE, 'large', 'large']],
  ['claude-opus-5', 'cli_chat', [ShellType.CLAUDE_HEADLESS_PTY, undefined, 'Claude']],
  ['{"provider":7,"model":"x"}', 'cli_terminal', [ShellType.CLAUDE, undefined, 'Claude']],
  ['null', undefined, [ShellType.CLAUDE_SDK, undefined, 'Claude']],
])('reads the choice %s with the engine %s', (choice, engine, expected) => {
  expect([resolveShellType(choice, engine), agentModelLabel(choice), modelProviderLabel(choice)]).toEqual(expected)
})

it.each([
  ['worker', 'w', 'w'],
  ['reviewer', undefined, 'p'],
  ['human_review', 'h', 'h'],
  ['constructor', undefined, 'p'],
  [undefined, undefined, 'p'],
])('the role %s has the model %s and runs on %s', (role, own, effective) => {
  const settings = { preferredModel: 'p', workerModel: 'w', reviewerModel: '', humanReviewModel: 'h' }
  expect([resolveRoleModel(role, settings), resolveEffectiveModel(role, settings)]).toEqual([own, effective])
  expect(resolveEffectiveModel(role, { preferredModel: '' })).toBeUndefined()
})
