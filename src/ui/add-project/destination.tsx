import { Text, TextInput } from '@mantine/core'
import { ApplicationService } from '@shared/schema/havrindel/v1/application_pb'
import { PathSpacesWarning } from '@ui/settings'
import { Banner, callsOf } from '@ui/shell'
import { useEffect, useState } from 'react'
import styles from './add-project.module.css'
import { DirectoryButton } from './directory-button'
import { joinPathSegment, resolveTypedDirectory } from './directory-names'

/** The directory in which new projects are created. */
export interface Destination {
  typed: string
  type(text: string): void
  /** The full path of the typed directory; empty when nothing is typed. */
  directory: string
}

export function useDestination(): Destination {
  const [home, setHome] = useState('')
  const [typed, type] = useState('')
  useEffect(() => {
    callsOf(ApplicationService)
      .getAbout({})
      .then(({ homeDirectory }) => {
        setHome(homeDirectory)
        type((text) => text || joinPathSegment(homeDirectory, 'dev'))
      })
      .catch(() => {}) // The user types the whole path then.
  }, [])
  return { typed, type, directory: resolveTypedDirectory(typed, home) }
}

export function DestinationField({ destination: { typed, type } }: { destination: Destination }) {
  return (
    <div className={styles.destination}>
      <TextInput label="Destination" size="md" value={typed} onChange={(event) => type(event.currentTarget.value)} />
      <DirectoryButton variant="default" size="md" onChosen={type}>
        Browse
      </DirectoryButton>
    </div>
  )
}

/** Shows the directory that a project will get, and any conflict. */
export function TargetDirectory({ path, conflict }: { path: string; conflict?: string | false }) {
  return (
    <>
      <Text className={styles.path}>{path}</Text>
      {conflict && <Banner tone="warning">{conflict}</Banner>}
      <PathSpacesWarning path={path} />
    </>
  )
}
