/** Characters that reverse the text after them, so that code is drawn in another order than it runs. */
const DIRECTIONS = /([\u202a-\u202e\u2066-\u2069])/

const codeOf = (character: string) => `U+${character.charCodeAt(0).toString(16).toUpperCase()}`

/** Code as plain text, with a visible mark in place of each character that changes the direction. */
export function CodeText({ children: text }: { children: string }) {
  return text.split(DIRECTIONS).map((part, index) => {
    // biome-ignore lint/suspicious/noArrayIndexKey: the marks hold no state.
    return index % 2 === 1 ? <i key={index} data-direction={codeOf(part)} /> : part
  })
}

/** The same for highlighted code. */
export function markDirections(html: string): string {
  return html.replace(new RegExp(DIRECTIONS, 'g'), (character) => `<i data-direction="${codeOf(character)}"></i>`)
}
