export { Markdown } from './markdown/markdown'
export { documentComponents, markdownComponents } from './markdown/markdown-components'
