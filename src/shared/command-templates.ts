/** A piece of a command prompt: the prompt's own text, or a template that it refers to. */
export type CommandSegment =
  | { type: 'chrome'; content: string }
  | {
      type: 'template'
      content: string
      id: string
      name: string
      file: string
      category: string
      description: string
      /** "custom" when the project has a copy of its own. */
      source: 'custom' | 'stock'
    }

export interface TemplateChange {
  file: string
  content: string
}

export interface SaveTemplateChangesResult {
  success: boolean
  prUrl?: string
  error?: string
}
