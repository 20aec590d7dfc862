import { TitleBar } from '@ui/shell/frame/title-bar'
import { lazy, type ReactNode, useEffect } from 'react'
import { Route, Routes, useNavigate } from 'react-router'
import styles from './app-routes.module.css'
import { routes } from './routes'

const pages = routes.map(({ path, plain, load }) => ({
  path,
  plain,
  Page: lazy(async () => ({ default: await load() })),
}))

/** There is no Suspense boundary on purpose: while a page loads, the previous page or the boot skeleton stays. */
export function AppRoutes() {
  const navigate = useNavigate()
  useEffect(() => WindowBridge.startup.onNavigate((route) => void navigate(route)), [navigate])

  return (
    <Routes>
      {pages.map(({ path, plain, Page }) => (
        <Route
          key={path}
          path={path}
          element={
            plain ? (
              <PlainLayout>
                <Page />
              </PlainLayout>
            ) : (
              <Page />
            )
          }
        />
      ))}
      <Route path="*" element={<PlainLayout />} />
    </Routes>
  )
}

function PlainLayout({ children }: { children?: ReactNode }) {
  return (
    <div className={styles.plain}>
      <TitleBar />
      <main>{children}</main>
    </div>
  )
}
