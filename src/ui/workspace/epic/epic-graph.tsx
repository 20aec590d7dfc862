import { Loader, useComputedColorScheme } from '@mantine/core'
import { renderDiagram } from '@ui/chat'
import type { MouseEvent } from 'react'
import { openIssue } from '../actions/issues'
import { useAnswer } from '../use-answer'
import styles from './epic.module.css'

let lastId = 0

/** The dependency graph. The list below it offers the same issues to the keyboard. */
export function EpicGraph({ text }: { text: string }) {
  const scheme = useComputedColorScheme()
  const { value: graph, error } = useAnswer(
    () =>
      renderDiagram(`epic-graph-${++lastId}`, text, scheme, {
        fontFamily: getComputedStyle(document.body).fontFamily,
        flowchart: { curve: 'basis', rankSpacing: 48, nodeSpacing: 16, wrappingWidth: 200 },
      }),
    `${scheme} ${text}`,
  )
  if (error) return <p>Failed to render graph</p>
  if (!graph) return <Loader size="sm" color="gray" />
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: see above.
    <figure
      // A wide graph shrinks only as far as its labels stay readable, and then scrolls.
      style={{ maxWidth: graph.width, minWidth: graph.width * 0.75 }}
      className={styles.drawing}
      aria-label="Dependencies of the sub-issues"
      onClick={openClickedIssue}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: the labels are escaped, and Mermaid sanitises its output.
      dangerouslySetInnerHTML={{ __html: graph.svg }}
    />
  )
}

function openClickedIssue({ target }: MouseEvent) {
  const number = /issue(\d+)/.exec((target as Element).closest('.node')?.getAttribute('data-id') ?? '')?.[1]
  if (number) openIssue(Number(number))
}
