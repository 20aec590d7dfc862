import { expect, it } from 'vitest'
import { createPlace, startProgram } from './builders/program'

it('draws diagrams side by side, reports a mistake in one, and still quits', async () => {
  const { window, program, exited } = await startProgram(createPlace())
  const page = await window('/startup')
  const render = (markup: string) => page.evaluate((text) => WindowBridge.renderMermaidMarkup(text), markup)

  await expect(render('')).rejects.toThrow('markup is required')
  await expect(render('flowchart LR\n A --> (')).rejects.toThrow('Mermaid rendering failed: Error at line 2')
  const [wide, tall] = await Promise.all([
    render('flowchart LR\n A["Größe<br>in cm </script>"] --> B --> C --> D'),
    render('flowchart TD\n A --> B --> C --> D'),
  ])
  expect([wide.width > wide.height, tall.height > tall.width]).toEqual([true, true])
  const png = Buffer.from(tall.data, 'base64')
  expect([png.toString('ascii', 1, 4), png.readUInt32BE(16)]).toEqual(['PNG', Math.floor(tall.width)])

  program.kill('SIGINT')
  expect(await exited).toBe(0)
})
