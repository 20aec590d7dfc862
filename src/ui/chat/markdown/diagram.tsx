import { useComputedColorScheme } from '@mantine/core'
import { useEffect, useState } from 'react'
import styles from './markdown.module.css'

interface Picture {
  address: string
  width: number
  height: number
}

/** A Mermaid diagram as a picture, and its text for as long as there is none. */
export function Diagram({ source }: { source: string }) {
  const scheme = useComputedColorScheme()
  const [picture, setPicture] = useState<Picture>()
  const [problem, setProblem] = useState('')

  useEffect(() => {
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
  }, [source, scheme])

  if (picture) {
    return (
      <img
        className={styles.diagram}
        src={picture.address}
        width={picture.width}
        height={picture.height}
        alt="Mermaid diagram"
      />
    )
  }
  return (
    <figure className={styles.undrawn}>
      <pre>
        <code>{source}</code>
      </pre>
      <figcaption>
        {problem ? `This diagram can't be drawn. ${problem.split('\n', 1)[0]}` : 'Drawing the diagram…'}
      </figcaption>
    </figure>
  )
}

/** As quiet as the light theme's greys. */
const DARK = {
  background: '#191a1c',
  mainBkg: '#2b2d31',
  nodeBorder: '#6b6e75',
  lineColor: '#9b9da1',
  clusterBkg: '#1f2022',
  clusterBorder: '#44464c',
  strokeWidth: 1,
  dropShadow: 'none',
}

/** As a picture of its own, whatever a diagram contains can neither run nor style the page. */
async function draw(source: string, scheme: 'light' | 'dark'): Promise<Picture> {
  const { render } = await import('mermaid')
  const { svg, width, height } = await render('diagram', source, {
    config: scheme === 'dark' ? { theme: 'dark', themeVariables: DARK } : { theme: 'neutral' },
  })
  return { address: `data:image/svg+xml,${encodeURIComponent(svg)}`, width, height }
}
