/*
 * Draws the window's left column from the menu template, the width hook and the active view. A
 * click on a row only writes the view to the store, and the row is marked as current once that
 * change renders the column again.
 */
import { setActiveView, useViewStore } from '@ui/session/tabs'
import { hasSystemButtons, MenuBar, useMenuTemplate } from '@ui/shell'
import { HelpMenu } from './help-menu'
import styles from './sidebar.module.css'
import { SidebarResizer, useSidebarWidth } from './sidebar-width'
import { views } from './views'

/** The window's left column, with the application's menu and the way to each view. */
export function Sidebar() {
  // Both menus wait for a template. The header is marked for system buttons only while no menu bar
  // is shown, and `|| undefined` leaves the attribute out, where `false` would be written as text.
  const { template, showMenuBar } = useMenuTemplate()
  const { width, resize, save } = useSidebarWidth()
  const activeView = useViewStore((state) => state.activeView)
  return (
    <div className={styles.sidebar} style={{ width }}>
      <div className={styles.header} data-system-buttons={(!showMenuBar && hasSystemButtons()) || undefined}>
        {showMenuBar && template && <MenuBar template={template} exclude={['Help', 'Development Build']} />}
        {template && <HelpMenu template={template} />}
      </div>
      <nav className={styles.views} aria-label="Project">
        {views.map(({ key, name, Icon, tourMark }) => (
          <button
            key={key}
            type="button"
            className={tourMark}
            aria-current={key === activeView ? 'page' : undefined}
            onClick={() => setActiveView(key)}
          >
            <Icon size={16} />
            {name}
          </button>
        ))}
      </nav>
      <SidebarResizer width={width} onResize={resize} onResized={save} />
    </div>
  )
}
