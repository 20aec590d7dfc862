/*
 * Spreads the member tables of the groups into one flat table at run time, then derives the
 * bridge's types from it. Because the tables are spread in order, a name that occurs in two groups
 * silently keeps only the later member, so names have to be unique across groups.
 */
import { agentSessionMembers } from './groups/agent-sessions'
import { applicationMembers } from './groups/application'
import { consoleMembers } from './groups/console'
import { dispatchMembers } from './groups/dispatch'
import { draftMembers } from './groups/drafts'
import { fileMembers } from './groups/files'
import { gitMembers } from './groups/git'
import { isolationMembers } from './groups/isolation'
import { issueMembers } from './groups/issues'
import { menuMembers } from './groups/menu'
import { permissionMembers } from './groups/permissions'
import { programMembers } from './groups/programs'
import { pullRequestMembers } from './groups/pull-requests'
import { shortcutMembers } from './groups/shortcuts'
import { startupMembers } from './groups/startup'
import { terminalMembers } from './groups/terminals'
import { windowMembers } from './groups/windows'
import type { PageObject } from './member'

/**
 * All messages between pages and the main process. The page's object, the main process's registration and the check
 * that each member has an answer derive from this table.
 */
export const bridgeMembers = {
  ...applicationMembers,
  ...windowMembers,
  ...startupMembers,
  ...menuMembers,
  ...shortcutMembers,
  ...consoleMembers,
  ...fileMembers,
  ...gitMembers,
  ...issueMembers,
  ...pullRequestMembers,
  ...agentSessionMembers,
  ...terminalMembers,
  ...isolationMembers,
  ...programMembers,
  ...permissionMembers,
  ...dispatchMembers,
  ...draftMembers,
}

/**
 * Taken with `typeof`, so each key keeps its own kind, arguments and result; annotating the table
 * with a general type such as `Record<string, Member>` would lose them.
 */
export type BridgeTable = typeof bridgeMembers
export type BridgeMember = keyof BridgeTable
/**
 * A dot in a key becomes nesting: `menu.execute` is called as `menu.execute(actionId)`, while
 * `openHelp` stays at the top level and returns a promise.
 */
export type WindowBridge = PageObject<BridgeTable>
