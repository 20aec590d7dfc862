/** Sending a larger text would block the main process and every window. */
const MOST_CHARACTERS = 5_000_000

export function assertDiffSize(characters: number): void {
  if (characters > MOST_CHARACTERS) throw new Error('The file is too large to be shown')
}
