import type { Repository } from '@shared/schema/havrindel/v1/repository_window_pb'
import type { RepositoryReadiness } from '@ui/project'
import { useViewStore } from '@ui/session/tabs'
import { MenuBar, useMenuTemplate, WindowControls } from '@ui/shell'
import { Sidebar } from './sidebar'
import { views } from './views'
import styles from './workspace.module.css'

interface Props {
  repo: Repository
  readiness: RepositoryReadiness
}

/** The window of an open project: the sidebar, and beside it the view that the user has chosen. */
export function Workspace({ repo, readiness }: Props) {
  const activeView = useViewStore((state) => state.activeView)
  return (
    <div className={styles.workspace}>
      <Sidebar />
      <div className={styles.content}>
        <ProjectTitleBar name={shownName(repo)} />
        <main className={styles.panes} data-testid="agent-content-area">
          {/* Hidden views keep their state. */}
          {views.map(({ key, Pane }) => (
            <div key={key} className={styles.pane} hidden={key !== activeView}>
              <Pane readiness={readiness} />
            </div>
          ))}
        </main>
      </div>
    </div>
  )
}

function ProjectTitleBar({ name }: { name: string }) {
  const { template, showMenuBar } = useMenuTemplate()
  const activeView = useViewStore((state) => state.activeView)
  const view = views.find(({ key }) => key === activeView)
  return (
    <header className={styles.titleBar}>
      {showMenuBar && template && <MenuBar template={template} include={['Development Build']} />}
      <p className={styles.title}>
        <strong title={name}>{name}</strong>
        <span>/</span>
        <span>{view?.name}</span>
      </p>
      {view && <view.Controls />}
      <WindowControls />
    </header>
  )
}

/** Users know a project by its directory. */
function shownName({ directoryPath, name }: Repository): string {
  return directoryPath.split(/[/\\]/).findLast(Boolean) ?? name
}
