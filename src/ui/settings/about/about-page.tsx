/*
 * Shows the application's version, build and schema number, fetched from the main process when the
 * page mounts. Until the answer is in state, a loader takes the place of the page.
 */
import { Badge, Loader } from '@mantine/core'
import { ApplicationService, type GetAboutResponse } from '@shared/schema/havrindel/v1/application_pb'
import { AppIcon, callsOf } from '@ui/shell'
import { useEffect, useState } from 'react'
import styles from './about.module.css'

export function AboutPage() {
  const [about, setAbout] = useState<GetAboutResponse>()
  useEffect(() => {
    document.title = 'About Ivra'
    // The empty dependency list makes this one request per mount; storing the answer triggers the
    // render that replaces the loader.
    void callsOf(ApplicationService).getAbout({}).then(setAbout)
  }, [])

  if (!about) {
    return (
      <div className={styles.page}>
        <Loader size="xl" className={styles.loader} aria-label="Loading" />
      </div>
    )
  }
  return (
    <div className={styles.page}>
      <AppIcon size={128} />
      <h1>Version {about.version}</h1>
      <p>{describeBuild(about)}</p>
      <p>Schema v{about.schemaVersion}</p>
      {about.buildChannel && <Badge variant="light">Internal Build</Badge>}
    </div>
  )
}

function describeBuild({ buildNumber, commitHash }: GetAboutResponse): string {
  if (!buildNumber || buildNumber === 'local') return 'local build'
  // Build 812 with hash be8d2a2 gives "Build 812 (be8d2a2)". An empty hash makes the `&&` yield an
  // empty string, so the brackets vanish as well.
  return `Build ${buildNumber}${commitHash && ` (${commitHash})`}`
}
