/** As the `ref` of a view's first field. */
export function focusOnEntry(field: HTMLElement | null): void {
  field?.focus()
}
