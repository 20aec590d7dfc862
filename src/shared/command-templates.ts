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
      /** Set while the text waits in a pull request. */
      prUrl?: string
    }

/** A node of `resources/ivra/templates/manifest.json`, the tree of commands, their steps and their templates. */
export interface ManifestNode {
  id: string
  name: string
  type: 'root' | 'workflow' | 'command' | 'step' | 'template'
  /** A command's prompt file, or a template's file. */
  file?: string
  /** An "opinion" ships with a default text; an "extension" ships empty. */
  category?: 'opinion' | 'extension'
  description?: string
  children?: ManifestNode[]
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
