/** Out of ten issues, one gets each of these and five get none. */
const MISHAPS = [429, 500, 'no credit', 'killed', 'question', null, null, null, null, null]
const REJECTIONS = [1, 1, 1, 2, 0, 0, 0, 0, 0, 0]
const SHARES_A_FILE = [true, true, true, false, false, false, false, false, false, false]
/** A mishap happens in place of this response of the model, counted from 0. */
const MOMENTS = [0, 1, 2, 3, 4, 5].map((step) => ({ stage: 'work', step }))
MOMENTS.push({ stage: 'review', step: 0 }, { stage: 'review', step: 1 })

/**
 * The day's issues and what goes wrong with each; the same seed gives the same day. The last issue of each project
 * cannot be finished: its mishap repeats itself.
 */
export function drawIssues(projects, count, seed) {
  const random = createRandom(seed)
  const [mishaps, rejections, sharing, moments] = [MISHAPS, REJECTIONS, SHARES_A_FILE, MOMENTS].map((cards) =>
    deal(cards, random),
  )
  return Array.from({ length: count }, (_, index) => {
    const project = projects[index % projects.length]
    const number = Math.floor(index / projects.length) + 1
    const isHopeless = index >= count - projects.length
    const mishap = isHopeless
      ? { kind: index % 2 ? 'question' : 'no credit', stage: 'work', step: 4 }
      : { kind: mishaps.next().value, ...moments.next().value }
    return {
      project,
      number,
      title: `${project}-${number}`,
      isHopeless,
      mishap,
      rejections: rejections.next().value,
      sharesFile: sharing.next().value,
    }
  })
}

/** Every issue that `sharesFile` appends its title here, so those that are under way together conflict. */
export const SHARED_FILE = 'CHANGES.md'

/** The file that the worker adds in a round; each rejection starts another round. */
export const fileOf = ({ title }, round) => `work/${title}/round-${round}.txt`

/** Goes through the shuffled cards again and again, so that a short day also gets most of them. */
function* deal(cards, random) {
  for (;;) {
    const order = cards.map((card) => ({ card, place: random() })).sort((one, other) => one.place - other.place)
    yield* order.map(({ card }) => card)
  }
}

function createRandom(seed) {
  let state = seed
  return () => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0
    return state / 2 ** 32
  }
}
