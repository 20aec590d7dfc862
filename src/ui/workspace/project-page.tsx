import { Text } from '@mantine/core'
import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import { callsOf, MenuBar, TitleBar, useMenuTemplate } from '@ui/shell'
import { useEffect, useState } from 'react'
import { useParams } from 'react-router'

const calls = callsOf(RepositoryWindowService)

/** A project's window, as long as there is no board to show in it. */
export function ProjectPage() {
  const { id } = useParams()
  const { template, showMenuBar } = useMenuTemplate()
  const [name, setName] = useState('')
  useEffect(() => {
    void calls.listRepositories({}).then(({ repositories }) => {
      setName(repositories.find((project) => project.id === id)?.name ?? '')
    })
  }, [id])

  return (
    <>
      <TitleBar>
        {showMenuBar && template && <MenuBar template={template} />}
        {name}
      </TitleBar>
      <Text c="dimmed" ta="center" mt="30vh">
        The project is set up. This version of Ivra has no board yet.
      </Text>
    </>
  )
}
