// @vitest-environment happy-dom
import { fireEvent, screen, waitFor } from '@testing-library/react'
import { expect, it, vi } from 'vitest'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { renderPage } from '../../../../test/builders/render-page'
import { Markdown } from './markdown'
import { documentComponents } from './markdown-components'

// The last link holds the percent-encoded form of the heading's id: "Über uns" becomes "über-uns",
// and "ü" is written as %C3%BC in the address. It is found only if the address is decoded first.
it('never lets a link replace the application', () => {
  renderPage(
    <Markdown>
      {
        '# Über uns\n\n[web](https://ivra.test/a) [file](src/a.ts) [part](#%C3%BCber-uns) ![shot](http://ivra.test/s.png)'
      }
    </Markdown>,
  )
  // A spy on this one element, so that the click on the part link can be counted.
  const scroll = vi.fn()
  screen.getByRole('heading').scrollIntoView = scroll

  // A path within the project is no link at all: it is drawn as plain text with the path as its
  // title.
  expect(screen.getByText('file')).toMatchObject({ tagName: 'SPAN', title: 'src/a.ts' })
  for (const name of ['web', 'part', 'shot']) {
    // False when the browser is told not to follow the link.
    expect(fireEvent.click(screen.getByRole('link', { name }))).toBe(false)
  }
  // The part link is missing here because it scrolls within the document. The image was clicked as
  // a link named by its alt text, and opens its source.
  expect(mainProcess.sent.filter(([name]) => name === 'openExternal')).toEqual([
    ['openExternal', 'https://ivra.test/a'],
    ['openExternal', 'http://ivra.test/s.png'],
  ])
  expect(scroll).toHaveBeenCalledOnce()
})

// The second diagram breaks off after its arrow, to get an error that names the line. The blank
// lines from the join keep the blocks apart.
it('draws diagrams, colours code, and leaves HTML as text', async () => {
  const { container } = renderPage(
    <Markdown components={documentComponents}>
      {[
        '<img src=x onerror=alert(1)>',
        '```mermaid\ngraph LR\nA --> B\n```',
        '```mermaid\ngraph LR\nA -->\n```',
        '```ts\nconst a = "<b>"\n```',
        '```klingon\nfunction a() { return 1 }\n```',
        '```\nconst plain = 1\n```',
      ].join('\n\n')}
    </Markdown>,
  )
  expect(screen.getByText('<img src=x onerror=alert(1)>')).toBeTruthy()
  expect((await screen.findByAltText('Mermaid diagram')).getAttribute('src')).toMatch(/^data:image\/svg\+xml,/)
  expect((await screen.findByText(/Mermaid error/)).textContent).toContain('line 2')

  // Highlighting arrives later, hence the wait. Two of the blocks get it, those that name a
  // language which is not mermaid.
  await waitFor(() => expect(container.querySelectorAll('.hljs')).toHaveLength(2))
  const [known, unknown] = container.querySelectorAll('.hljs')
  expect(known?.className).toContain('language-ts')
  expect(known?.textContent).toBe('const a = "<b>"')
  expect(known?.querySelector('.hljs-keyword')?.textContent).toBe('const')
  // A language that the highlighter does not know still gets coloured parts.
  expect(unknown?.querySelector('span')).toBeTruthy()
  expect(screen.getByText('const plain = 1').className).toBe('')
})
