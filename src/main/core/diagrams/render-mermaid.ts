import type { DesktopShell, ShellWindow } from '@main/desktop/shell'
import { errorMessageOf } from '@shared/error-message'
import pageScript from './renderer-page.js?raw'

interface RenderedDiagram {
  /** The PNG file in Base64. */
  data: string
  mimeType: 'image/png'
  width: number
  height: number
}

export type RenderMermaid = (markup: string) => Promise<RenderedDiagram>

const TIME_LIMIT_MS = 30_000

/** Draws Mermaid diagrams in a hidden page, which is opened at the first call and then kept. */
export function createMermaidRenderer(shell: Pick<DesktopShell, 'createWindow'>): RenderMermaid {
  let opened: Promise<ShellWindow> | undefined
  let renders = 0

  async function openWindow(): Promise<ShellWindow> {
    const { default: mermaid } = await import('mermaid/dist/mermaid.min.js?raw')
    const scripts = [mermaid, pageScript].map((script) => `<script>${escapeInlineScript(script)}</script>`)
    const html = `<!doctype html><html><head><meta charset="UTF-8">${scripts.join('')}</head><body></body></html>`
    const content = { kind: 'html', html } as const
    const window = shell.createWindow({ width: 800, height: 600, hidden: true, backgroundColor: '#ffffff', content })
    await new Promise<void>((resolve, reject) => {
      window.on('loaded', resolve)
      window.on('closed', () => reject(new Error('The page that draws diagrams could not be loaded')))
    })
    return window
  }

  async function ensureWindow(): Promise<ShellWindow> {
    const before = opened
    const window = await before?.catch(() => undefined)
    if (window?.usable) return window
    window?.destroy()
    // Another call may have opened a new one meanwhile.
    if (!opened || opened === before) opened = openWindow()
    return opened
  }

  async function render(markup: string): Promise<RenderedDiagram> {
    const window = await ensureWindow()
    const args = JSON.stringify([`mermaid-render-${++renders}`, markup])
    const answer = (await window.evaluate(`renderDiagram(...${args})`)) as RenderedDiagram | { error: string }
    if ('error' in answer) throw new Error(answer.error)
    return { ...answer, mimeType: 'image/png' }
  }

  return async (markup) => {
    if (!markup) throw new Error('markup is required')
    let timer: NodeJS.Timeout | undefined
    const timeout = new Promise<never>((_, reject) => {
      timer = setTimeout(() => reject(new Error('Mermaid render timed out after 30s')), TIME_LIMIT_MS)
    })
    try {
      return await Promise.race([render(markup), timeout])
    } catch (error) {
      throw new Error(`Mermaid rendering failed: ${errorMessageOf(error)}`, { cause: error })
    } finally {
      clearTimeout(timer)
    }
  }
}

/** The HTML parser ends a script at "</script", and misses its real end after "<!--" and "<script". */
function escapeInlineScript(script: string): string {
  return script.replace(/<(?=\/?script)/gi, '\\x3C')
}
