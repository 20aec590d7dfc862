/** Percent-encodes a value for one segment of a path. "." and ".." cannot be encoded, and would name another resource. */
export function pathSegment(value: string | number): string {
  if (/^\.{0,2}$/.test(`${value}`)) throw new Error(`"${value}" is not a valid name`)
  return encodeURIComponent(value)
}
