import { RuntimeTarget } from '@shared/schema/havrindel/v1/repository_window_pb'
import { useSettingsStore } from '@ui/project'
import { useViewStore } from '@ui/session/tabs'
import { hasSystemButtons, IconButton, MenuBar, useMenuTemplate } from '@ui/shell'
import { Activity, CircleArrowUp } from 'lucide-react'
import { toggleActivityFeed, useHasActivityFeed, useIsActivityFeedShown } from '../actions/activity-feed'
import { views } from '../views'
import { DispatchProblem } from './dispatch-problem'
import { HelpMenu } from './help-menu'
import { SandboxStatusBadge } from './sandbox/sandbox-status-badge'
import styles from './sidebar.module.css'
import { SidebarResizer, useSidebarWidth } from './sidebar-width'
import { SidebarTaskList } from './task-list/sidebar-task-list'
import { useUpdateReady } from './use-update-ready'

/** The window's left column. `isCovered` hides everything but the application's menu. */
export function Sidebar({ isCovered }: { isCovered: boolean }) {
  const { width, resize, save } = useSidebarWidth()
  const sandboxName = useSettingsStore(({ repo }) =>
    repo?.runtimeTarget === RuntimeTarget.DOCKER_SANDBOX ? repo.sandboxName : undefined,
  )
  return (
    <div className={styles.sidebar} style={{ width }}>
      <SidebarHeader />
      <nav className={styles.body} aria-label="Project" inert={isCovered}>
        <ViewRows />
        <DispatchProblem />
        <SidebarTaskList />
        {sandboxName && <SandboxStatusBadge sandboxName={sandboxName} />}
      </nav>
      <SidebarResizer width={width} onResize={resize} onResized={save} />
    </div>
  )
}

function SidebarHeader() {
  const { template, showMenuBar } = useMenuTemplate()
  const hasFeed = useHasActivityFeed()
  const isFeedOn = useIsActivityFeedShown()
  return (
    <div className={styles.header} data-system-buttons={(!showMenuBar && hasSystemButtons()) || undefined}>
      {showMenuBar && template && <MenuBar template={template} exclude={['Help', 'Development Build']} />}
      <div className={styles.headerButtons}>
        <IconButton
          icon={Activity}
          label={hasFeed ? 'Toggle activity feed' : 'The activity feed begins with the first issue'}
          aria-label="Toggle activity feed"
          aria-pressed={isFeedOn}
          disabled={!hasFeed}
          onClick={toggleActivityFeed}
        />
        {template && <HelpMenu template={template} />}
      </div>
    </div>
  )
}

function ViewRows() {
  const activeView = useViewStore((state) => state.activeView)
  const isUpdateReady = useUpdateReady()
  return (
    <div className={styles.views}>
      {views.map(
        ({ key, name, row }) =>
          row && (
            <button
              key={key}
              type="button"
              className={row.tourMark}
              data-nav-key={row.navKey}
              aria-current={key === activeView ? 'page' : undefined}
              onClick={() => row.open()}
            >
              <row.Icon size={16} />
              {name}
              {row.shortcut && <kbd aria-hidden>{row.shortcut}</kbd>}
            </button>
          ),
      )}
      {isUpdateReady && (
        <button type="button" data-update onClick={() => WindowBridge.updates.showRestartDialog()}>
          <CircleArrowUp size={16} />
          Update Ivra
        </button>
      )}
    </div>
  )
}
