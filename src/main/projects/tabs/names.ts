/** A tab's name gets a number as soon as there is any tab of that name, with or without a number. */
export function freeTabName(name: string, names: string[]): string {
  const start = name.length + 1
  const numbered = names.filter((other) => other.slice(0, start).toLowerCase() === `${name} `.toLowerCase())
  if (numbered.length === 0 && !names.includes(name)) return name
  const taken = new Set(numbered.map((other) => Number.parseInt(other.slice(start), 10)))
  let number = 2
  while (taken.has(number)) number++
  return `${name} ${number}`
}

export function freeTerminalName(name: string, names: string[]): string {
  let free = name
  for (let number = 2; names.includes(free); number++) free = `${name} ${number}`
  return free
}
