// Runs in the hidden page that draws diagrams, after Mermaid's own script.

const SCALE = 2

mermaid.initialize({ startOnLoad: false, theme: 'neutral', suppressErrorRendering: true })

/** A failure is returned as a value, so that the caller gets Mermaid's message without a stack trace. */
window.renderDiagram = async (id, markup) => {
  try {
    const { svg } = await mermaid.render(id, markup)
    return await toPng(svg)
  } catch (error) {
    return { error: error?.message ?? String(error) }
  } finally {
    document.getElementById(`d${id}`)?.remove()
  }
}

async function toPng(text) {
  // Labels are HTML, such as <br>, which an XML parser would refuse.
  const svg = new DOMParser().parseFromString(text, 'text/html').querySelector('svg')
  const [width, height] = sizeOf(svg)
  svg.setAttribute('width', width)
  svg.setAttribute('height', height)

  const image = new Image()
  await new Promise((resolve, reject) => {
    image.onload = resolve
    image.onerror = () => reject(new Error('Failed to load SVG as image for PNG conversion'))
    image.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(new XMLSerializer().serializeToString(svg))}`
  })

  const canvas = Object.assign(document.createElement('canvas'), { width: width * SCALE, height: height * SCALE })
  const context = canvas.getContext('2d')
  if (!context) throw new Error('Failed to create canvas 2D context')
  context.fillStyle = 'white'
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.scale(SCALE, SCALE)
  context.drawImage(image, 0, 0, width, height)
  const [, data] = canvas.toDataURL('image/png').split(',')
  if (!data) throw new Error('The diagram is too large for a picture')
  return { data, width: width * SCALE, height: height * SCALE }
}

function sizeOf(svg) {
  // "100%" says nothing about the diagram's own size.
  const stated = ['width', 'height']
    .map((name) => svg.getAttribute(name) ?? '')
    .map((text) => (text.endsWith('%') ? 0 : Number.parseFloat(text)))
  const viewBox = (svg.getAttribute('viewBox') ?? '')
    .trim()
    .split(/[\s,]+/)
    .map(Number)
    .slice(2)
  return [stated, viewBox].find((size) => size.length === 2 && size.every((side) => side > 0)) ?? [800, 600]
}
