import type { Repository } from '@shared/schema/havrindel/v1/repository_window_pb'
import { useBoardStore } from '@ui/project'
import { selectActiveTab, useTabs, useViewStore } from '@ui/session/tabs'
import { MenuBar, useMenuTemplate, WindowControls } from '@ui/shell'
import { useIsTourRunning } from '../tour/tour-store'
import { epicNumberOf, views } from '../views'
import { AdminMenu } from './admin-menu'
import { SessionControlBar } from './session-control-bar'
import styles from './view-header.module.css'

/** The band above the panes: the project and what is shown at the left, the controls for it at the right. */
export function ViewHeader({ repo, isSetupMode }: { repo: Repository; isSetupMode: boolean }) {
  const { template, showMenuBar } = useMenuTemplate()
  const activeView = useViewStore((state) => state.activeView)
  const tab = useTabs(selectActiveTab)
  const isTourRunning = useIsTourRunning()
  const view = views.find(({ key }) => key === activeView)
  const epicTitle = useBoardStore(({ epics }) => epics.find(({ number }) => number === epicNumberOf(activeView))?.title)
  const subtitle = tab?.name ?? view?.name ?? epicTitle ?? 'Epic'
  const issueTitle = tab?.dispatchedIssueTitle !== subtitle && tab?.dispatchedIssueNumber && tab.dispatchedIssueTitle
  return (
    <header className={styles.header} data-divided={tab ? true : undefined} data-tour={isTourRunning || undefined}>
      {!isSetupMode && (
        <>
          {showMenuBar && template && <MenuBar template={template} include={['Development Build']} />}
          <AdminMenu isReadyToWork={repo.isReadyToWork} />
          <p className={styles.title}>
            <span className={styles.project} title={repo.directoryPath}>
              {shownName(repo)}
            </span>
            <span className={styles.slash}>/</span>
            <strong title={subtitle}>{subtitle}</strong>
            {issueTitle && (
              <span className={styles.issue} title={issueTitle}>
                {issueTitle}
              </span>
            )}
          </p>
        </>
      )}
      <div className={styles.controls}>
        {tab ? <SessionControlBar tab={tab} /> : view?.Controls && <view.Controls />}
      </div>
      <WindowControls />
    </header>
  )
}

/** Users know a project by its directory. */
function shownName({ directoryPath, name }: Repository): string {
  return directoryPath.split(/[/\\]/).findLast(Boolean) ?? name
}
