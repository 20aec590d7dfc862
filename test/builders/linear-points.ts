import { type FieldNode, Kind, parse, type SelectionSetNode } from 'graphql'

/**
 * The points that Linear charges for a query by its published rule: 0.1 for a property and 1 for an object, and a list
 * multiplies what is in it by its page size, whatever it holds.
 */
export function linearPoints(document: string): number {
  return Math.ceil(
    parse(document).definitions.reduce(
      (sum, definition) =>
        sum + (definition.kind === Kind.OPERATION_DEFINITION ? pointsIn(definition.selectionSet) : 0),
      0,
    ),
  )
}

function pointsIn({ selections }: SelectionSetNode, pageSize = 1): number {
  return selections
    .filter((selection) => selection.kind === Kind.FIELD)
    .reduce((sum, field) => sum + pointsOf(field) * (field.name.value === 'nodes' ? pageSize : 1), 0)
}

function pointsOf({ selectionSet, arguments: args = [] }: FieldNode): number {
  if (!selectionSet) return 0.1
  const first = args.find(({ name }) => name.value === 'first')?.value
  return 1 + pointsIn(selectionSet, first?.kind === Kind.INT ? Number(first.value) : 50)
}
