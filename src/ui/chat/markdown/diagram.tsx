import { useComputedColorScheme } from '@mantine/core'
import { readColorToken } from '@ui/shell'
import type { MermaidConfig } from 'mermaid'
import { createContext, use, useEffect, useState } from 'react'
import styles from './markdown.module.css'

interface Picture {
  address: string
  width: number
  height: number
}

/** True inside a document that is still being written, whose diagrams may be cut off. */
export const IsUnfinished = createContext(false)

/** A wide diagram shrinks to fit, but only this far; below it the labels are unreadable, so it scrolls instead. */
const SMALLEST_SCALE = 0.8

/** A Mermaid diagram as an image. Shows its source while it renders, and when it cannot be rendered. */
export function Diagram({ source }: { source: string }) {
  const scheme = useComputedColorScheme()
  const isUnfinished = use(IsUnfinished)
  const [picture, setPicture] = useState<Picture>()
  const [problem, setProblem] = useState('')

  useEffect(() => {
    if (isUnfinished) return
    let isCurrent = true
    draw(source, scheme).then(
      (drawn) => {
        if (!isCurrent) return
        setPicture(drawn)
        setProblem('')
      },
      (error: Error) => {
        if (!isCurrent) return
        setPicture(undefined)
        setProblem(error.message)
      },
    )
    return () => {
      isCurrent = false
    }
  }, [source, scheme, isUnfinished])

  if (picture) {
    return (
      <figure className={styles.diagram}>
        <img
          src={picture.address}
          width={picture.width}
          height={picture.height}
          style={{ minWidth: picture.width * SMALLEST_SCALE }}
          alt="Mermaid diagram"
        />
      </figure>
    )
  }
  return (
    <figure className={styles.undrawn}>
      <pre>
        <code>{source}</code>
      </pre>
      <figcaption>
        {problem
          ? `Mermaid error: ${problem.split('\n', 1)[0]}`
          : isUnfinished
            ? 'Rendering when complete…'
            : 'Rendering diagram…'}
      </figcaption>
    </figure>
  )
}

/** The token for each of Mermaid's theme variables. It derives the other colours from these. */
const THEME_TOKENS = {
  background: '--ivra-sunken',
  edgeLabelBackground: '--ivra-sunken',
  primaryColor: '--ivra-overlay',
  secondaryColor: '--ivra-pane',
  tertiaryColor: '--ivra-pane',
  noteBkgColor: '--ivra-overlay',
  primaryTextColor: '--ivra-text',
  noteTextColor: '--ivra-text',
  primaryBorderColor: '--ivra-text-disabled',
  noteBorderColor: '--ivra-agent-attention',
  clusterBorder: '--ivra-line-strong',
  lineColor: '--ivra-text-faint',
  pieStrokeColor: '--ivra-sunken',
  pieOuterStrokeColor: '--ivra-sunken',
} as const

/** Mermaid's variables for slices, git branches, and the sections of mind maps and timelines. */
const SERIES_TOKENS = [0, 1, 2, 3, 4, 5, 6, 7].flatMap((index) => [
  ...[`pie${index + 1}`, `git${index}`, `cScale${index}`].map((name) => [name, `--ivra-chart-${index + 1}`] as const),
  ...[`gitBranchLabel${index}`, `cScaleLabel${index}`].map((name) => [name, '--ivra-pane'] as const),
])

/** Returns an image, not inline SVG, so that nothing in a diagram can run scripts or style the page. */
async function draw(source: string, scheme: 'light' | 'dark'): Promise<Picture> {
  const { svg, width, height } = await renderDiagram('diagram', source, scheme)
  return { address: `data:image/svg+xml,${encodeURIComponent(svg)}`, width, height }
}

/** Renders Mermaid text as SVG in the colours of the theme. Loads Mermaid on first use. */
export async function renderDiagram(
  id: string,
  source: string,
  scheme: 'light' | 'dark',
  { flowchart, fontFamily }: Pick<MermaidConfig, 'flowchart' | 'fontFamily'> = {},
) {
  const { render } = await import('mermaid')
  const colors = [...Object.entries(THEME_TOKENS), ...SERIES_TOKENS].map(([variable, token]) => [
    variable,
    readColorToken(token),
  ])
  const themeVariables = {
    ...Object.fromEntries(colors.filter(([, color]) => color)),
    darkMode: scheme === 'dark',
    fontSize: '14px',
    ...(fontFamily && { fontFamily }),
    strokeWidth: 1,
    dropShadow: 'none',
    useGradient: false,
  }
  return render(id, source, {
    config: {
      theme: 'base',
      themeVariables,
      ...(fontFamily && { fontFamily }),
      flowchart: { rankSpacing: 32, nodeSpacing: 28, padding: 10, minNodeWidth: 0, ...flowchart },
    },
  })
}
