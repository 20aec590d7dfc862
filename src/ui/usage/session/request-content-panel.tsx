/*
 * Fetches the content of one request when it is mounted or its ids change, and shows it as
 * labelled groups of typed text blocks.
 */
import { Badge } from '@mantine/core'
import type { RequestContentGroup } from '@shared/schema/havrindel/v1/claude_cost_pb'
import { Fragment, useEffect, useState } from 'react'
import { usageClient } from '../usage-client'
import styles from './session.module.css'

export function RequestContentPanel({ sessionId, messageId }: { sessionId: string; messageId: string }) {
  // Undefined until the first answer, which shows the loading text; an empty array means that
  // there is nothing to show.
  const [groups, setGroups] = useState<RequestContentGroup[]>()
  useEffect(() => {
    // A failed call also sets an empty array, so it ends the loading text and reads the same as a
    // request without content.
    usageClient.getRequestContent({ sessionId, messageId }).then(
      (response) => setGroups(response.groups),
      () => setGroups([]),
    )
  }, [sessionId, messageId])

  return (
    <div className={styles.requestContent}>
      {!groups && 'Loading content...'}
      {groups?.length === 0 && 'No content available'}
      {groups?.map(({ label, blocks }) => (
        <section key={label} aria-label={label}>
          <b>{label}</b>
          {blocks.map(({ type, text }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: blocks have no id and never change their order
            <Fragment key={index}>
              <Badge color="gray" size="sm" tt="none">
                {type}
              </Badge>
              <pre>{text}</pre>
            </Fragment>
          ))}
        </section>
      ))}
    </div>
  )
}
