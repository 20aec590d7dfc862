import type { ManifestNode } from '@shared/command-templates'
import manifest from '../../../../resources/ivra/templates/manifest.json'

/** The same file from which the main process names the templates. */
export const WORKFLOW_TEMPLATE_MANIFEST = manifest as ManifestNode

/** The first node with this prompt or template file, depth first and the node itself included. */
export function findNodeWithFile(node: ManifestNode, file: string | undefined): ManifestNode | undefined {
  return file ? nodesOf(node).find((one) => one.file === file) : undefined
}

export function findFirstCommandFile(node: ManifestNode): string {
  return nodesOf(node).find(({ type, file }) => type === 'command' && file)?.file ?? ''
}

/** A step with exactly one template is shown as that template; a step without children is not shown. */
export function shownChildrenOf(node: ManifestNode): ManifestNode[] {
  return (node.children ?? []).flatMap((child) => {
    if (child.type !== 'step') return child
    const templates = child.children?.filter(({ type }) => type === 'template') ?? []
    if (templates.length === 1) return templates
    return child.children?.length ? child : []
  })
}

function nodesOf(node: ManifestNode): ManifestNode[] {
  return [node, ...(node.children ?? []).flatMap(nodesOf)]
}
