/*
 * Translates between a row of the settings table and the messages that windows and services
 * exchange. Two tables of rules say how each field is read from its column and written to it, and
 * `columnsOf` joins them with the column names from the schema. `settingsRowToMessage` runs the
 * readers, which supply fallbacks for empty columns. `settingsChanges` runs the writers, which
 * correct or drop unacceptable values, and returns the columns to change without touching the
 * database itself.
 */
import { create, type DescMessage } from '@bufbuild/protobuf'
import { validateModelRegistryJson } from '@shared/models'
import {
  type CodexSettings,
  CodexSettingsSchema,
  type Settings,
  SettingsSchema,
  type UpdateSettingsRequest,
} from '@shared/schema/havrindel/v1/settings_pb'
import type { Row, SqlValue } from '../database/connection'

/** The row as windows and services see it. */
export function settingsRowToMessage(row: Row): Settings {
  return create(SettingsSchema, {
    id: String(row.id),
    createdAt: String(row.created_at),
    updatedAt: String(row.updated_at),
    ...readFields(columns, row),
    codex: readFields(codexColumns, row),
  })
}

/** The columns that an update changes, with what it stores there. */
export function settingsChanges({ codex, ...request }: UpdateSettingsRequest): Map<string, SqlValue> {
  // The prefix of the Codex columns keeps the two groups apart in one map. An update without
  // `codex` leaves that whole group alone.
  return new Map([...givenFields(columns, request), ...(codex ? givenFields(codexColumns, codex) : [])])
}

interface Rule<T> {
  /**
   * Gets null when the column is NULL or the row lacks it.
   */
  read(stored: SqlValue): T
  /** Converts a value of an update to the column's. Undefined leaves the column as it is. */
  write(given: T): SqlValue | undefined
}
/**
 * `-?` demands a rule even for an optional field, so a field added to the schema without one is a
 * type error.
 */
type Rules<Fields> = { [F in Exclude<keyof Fields, '$typeName' | '$unknown'>]-?: Rule<NonNullable<Fields[F]>> }

/** `Pick` makes it a type error when an update has a field that the settings lack. */
const rules: Rules<Pick<Settings, keyof Omit<UpdateSettingsRequest, 'codex'>>> = {
  nextTabBindings: bindings(),
  prevTabBindings: bindings(),
  terminalFontFamily: unlessEmpty(text()),
  terminalFontSize: unlessEmpty(number()),
  terminalForegroundColor: unlessEmpty(text()),
  terminalForegroundColorLight: unlessEmpty(text()),
  logMaxFileSizeMb: unlessEmpty(number()),
  logMaxFiles: unlessEmpty(number()),
  preferredModel: { ...text(), write: (given) => given || null },
  autoDiscardWorktreeChanges: flag(),
  slackChannel: text(),
  slackHumanName: text(),
  colorScheme: choice(['dark', 'light', 'auto'], { whenEmpty: 'auto' }),
  workerModel: text(),
  reviewerModel: text(),
  persistentTabNamingStrategy: text({ whenEmpty: 'standard' }),
  streamReasoningInline: flag(),
  showEdits: flag(),
  desktopNotifications: flag(),
  agentAttribution: flag(),
  tasksViewMode: choice(['board', 'list'], { whenEmpty: 'list' }),
  autoStartHumanReviews: flag(),
  tasksSortByPriority: flag(),
  showDone: flag(),
  humanReviewModel: text(),
  showIdleAgents: flag(),
  worktreeDirectory: text(),
  gitFetchIntervalSeconds: range(30, 600, { whenEmpty: 180 }),
  agentLaunchPrimary: text({ whenEmpty: 'pair' }),
  buildModel: text(),
  pairModel: text(),
  effort: choice(['', 'low', 'medium', 'high', 'max']),
  modelRegistry: { ...text(), write: storedModelRegistry },
  subscriptionSavingsMultiplier: { ...range(0.02, 1), read: (stored) => Number(stored ?? 1) },
  usageDatePreset: text(),
  usageDateMin: text(),
  usageDateMax: text(),
  anthropicEngine: choice(['sdk', 'cli_chat', 'cli_terminal']),
  favoriteModels: { ...text(), read: (stored) => String(stored ?? '[]') },
  bridgeHttpPort: range(1024, 65535, { whenEmpty: 19275 }),
  bridgeHttpToken: text(),
  bridgeHttpEnabled: flag(),
  otlpEndpoint: text(),
  otlpUsername: text(),
  otlpPushIntervalSeconds: choice([15, 30, 45, 60, 300]),
  sandboxHealthProbeIntervalMs: range(5000, 300_000, { whenEmpty: 30_000 }),
}

/** Their columns begin with `codex_`. */
const codexRules: Rules<CodexSettings> = {
  approvalPolicy: choice(['never', 'on-request', 'on-failure', 'untrusted']),
  sandboxMode: choice(['workspace-write', 'read-only', 'danger-full-access']),
  reasoningEffort: choice(['medium', 'minimal', 'low', 'high', 'xhigh']),
  webSearchMode: choice(['cached', 'disabled', 'live']),
  networkAccessEnabled: flag(),
}

interface Column {
  field: string
  name: string
  rule: Rule<unknown>
}

/**
 * `rules` and `codexRules` have to be initialized above this line, while the functions that build
 * their entries are hoisted and may stand below.
 */
const columns = columnsOf(SettingsSchema, rules)
const codexColumns = columnsOf(CodexSettingsSchema, codexRules, 'codex_')

/** The schema names its fields after the columns: `showEdits` is `show_edits` in both. */
function columnsOf(schema: DescMessage, fieldRules: Record<string, Rule<unknown>>, prefix = ''): Column[] {
  // The schema finds a field by its name in the message: `webSearchMode` gives `web_search_mode`,
  // and with the prefix `codex_web_search_mode`.
  return Object.entries(fieldRules).map(([field, rule]) => ({
    field,
    name: prefix + schema.field[field]?.name,
    rule,
  }))
}

function readFields(fields: Column[], row: Row): object {
  return Object.fromEntries(fields.map(({ field, name, rule }) => [field, rule.read(row[name] ?? null)]))
}

/**
 * Drops fields that are absent and those whose rule answers undefined, but keeps null, which
 * empties a column. `{ logMaxFiles: 0, showDone: true }` yields only `show_done` with 1.
 */
function givenFields(fields: Column[], message: object): [string, SqlValue][] {
  const given = new Map(Object.entries(message))
  return fields.flatMap(({ field, name, rule }) => {
    const value = given.get(field)
    const stored = value === undefined ? undefined : rule.write(value)
    return stored === undefined ? [] : [[name, stored]]
  })
}

/**
 * Empty text is stored as it is. The fallback comes in only when reading, and so covers NULL too.
 */
function text({ whenEmpty = '' } = {}): Rule<string> {
  return { read: (stored) => String(stored ?? '') || whenEmpty, write: (given) => given }
}

function number(): Rule<number> {
  // NULL reads as 0, which is what `Number(null)` gives.
  return { read: Number, write: (given) => given }
}

function flag(): Rule<boolean> {
  // Only the number 1 reads as true, so NULL counts as off.
  return { read: (stored) => stored === 1, write: (given) => (given ? 1 : 0) }
}

function bindings(): Rule<string[]> {
  return {
    read(stored) {
      try {
        return JSON.parse(String(stored))
      } catch {
        // Ivra must start all the same. The user can choose the keys again.
        return []
      }
    },
    // An empty list does not clear the bindings but leaves the stored ones in place.
    write: (given) => (given.length > 0 ? JSON.stringify(given) : undefined),
  }
}

/** For values that nobody can empty: an empty one counts as not given. */
function unlessEmpty<T extends SqlValue>(rule: Rule<T>): Rule<T> {
  // Turns 0 and empty text into undefined, which `givenFields` drops. Reading stays as the wrapped
  // rule has it.
  return { ...rule, write: (given) => given || undefined }
}

/** Any other value is stored as the first of the accepted ones. */
function choice<T extends string | number>(accepted: [T, ...T[]], { whenEmpty = accepted[0] } = {}): Rule<T> {
  // The fallback for reading can differ from the one for writing: an empty `colorScheme` reads as
  // `auto`, but `pink` is stored as `dark`. Reading does not compare a stored value with the
  // accepted ones.
  return {
    read: (stored) => (stored || whenEmpty) as T,
    write: (given) => (accepted.includes(given) ? given : accepted[0]),
  }
}

function range(min: number, max: number, { whenEmpty = 0 } = {}): Rule<number> {
  // Clamps when writing: between 30 and 600, a 5 is stored as 30 and 10,000 as 600. A stored 0 or
  // NULL reads as `whenEmpty`, which is not clamped.
  return {
    read: (stored) => Number(stored) || whenEmpty,
    write: (given) => Math.min(Math.max(given, min), max),
  }
}

/**
 * Empty text clears the column. Text that the validation objects to, such as `[`, is dropped
 * without an error, and the earlier registry stays.
 */
function storedModelRegistry(given: string): string | null | undefined {
  if (given === '') return null
  return validateModelRegistryJson(given) ? undefined : given
}
