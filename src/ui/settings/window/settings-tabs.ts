/*
 * Describes the settings tabs as data and maps a tab value to its page and its help question. A
 * requested value passes through the aliases first, and the result is then the key into both the
 * tab list and the help prompts. A new tab therefore needs an entry in the list, and one in the
 * prompts unless the general question suits it.
 */
import { Bot, CircleUser, CodeXml, type LucideIcon, Settings2, SquareTerminal, Star, Wrench } from 'lucide-react'
import type { ComponentType } from 'react'
import { AccountsPage } from '../accounts/accounts-page'
import { AdvancedSettingsPage } from '../advanced/advanced-settings-page'
import { AgentsSettingsPage } from '../agents/agents-settings-page'
import { FavoriteModelsPage } from '../agents/favorite-models-page'
import { GeneralSettingsPage } from '../general/general-settings-page'
import { IdeSettingsPage } from '../ide/ide-settings-page'
import { TerminalSettingsPage } from '../terminal/terminal-settings-page'

interface SettingsTab {
  /**
   * Must be unique, since the sidebar uses it as the React key and the page is found by it. It may
   * differ from the label: 'integrations' is shown as Accounts.
   */
  value: string
  label: string
  icon: LucideIcon
  /** `scrollTo` is the `section` of the window's query. */
  Page: ComponentType<{ scrollTo?: string }>
}

/** The pages of the settings window, from top to bottom. */
export const SETTINGS_TABS: SettingsTab[] = [
  { value: 'general', label: 'General', icon: Settings2, Page: GeneralSettingsPage },
  { value: 'agents', label: 'Agents', icon: Bot, Page: AgentsSettingsPage },
  { value: 'models', label: 'Models', icon: Star, Page: FavoriteModelsPage },
  { value: 'integrations', label: 'Accounts', icon: CircleUser, Page: AccountsPage },
  { value: 'ides', label: 'IDEs / Editors', icon: CodeXml, Page: IdeSettingsPage },
  { value: 'terminal', label: 'Terminal', icon: SquareTerminal, Page: TerminalSettingsPage },
  { value: 'advanced', label: 'Advanced', icon: Wrench, Page: AdvancedSettingsPage },
]

/**
 * Values that have no tab of their own but still open one. Each target must be a value from
 * `SETTINGS_TABS`, because an alias is looked up once and not followed further.
 */
const SETTINGS_TAB_ALIASES = new Map([
  ['providers', 'general'],
  ['issue-tracker', 'integrations'],
])

const GENERAL_HELP_PROMPT = 'Help me understand Ivra general settings like appearance, terminal, and notifications'

const SETTINGS_HELP_PROMPTS = new Map([
  ['general', GENERAL_HELP_PROMPT],
  [
    'agents',
    'Help me understand Ivra agent settings like preferred model, agent pools, naming strategy, and review sessions',
  ],
  ['models', 'Help me understand the Models tab — starring favorite models and how they appear in dropdowns'],
  ['integrations', 'Help me understand integrations settings and connecting to GitHub, Jira, and GitLab'],
  ['ides', 'Help me understand IDE/editor configuration — setting defaults, adding custom IDEs, and opening worktrees'],
  ['terminal', 'Help me understand terminal settings like font family, font size, and foreground color'],
  ['advanced', 'Help me understand Ivra advanced settings like logging and worktrees'],
])

/**
 * Does not validate: 'issue-tracker' becomes 'integrations', 'agents' stays the same, and an
 * unknown value comes back unchanged, so the caller must cope with finding no page.
 */
export const resolveSettingsTab = (value: string) => SETTINGS_TAB_ALIASES.get(value) ?? value

/** The help button's question to the help chat while this settings tab is open. */
export const helpPromptOf = (tab: string) => SETTINGS_HELP_PROMPTS.get(tab) ?? GENERAL_HELP_PROMPT
