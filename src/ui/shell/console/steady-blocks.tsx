import { Component, type PropsWithChildren, type RefObject } from 'react'

interface Mark {
  block: Element
  top: number
}

/**
 * Keeps what the user reads in its place when blocks above it are dropped. The browser does so too, but sometimes fails
 * when that happens right after the user has scrolled.
 */
export class SteadyBlocks extends Component<PropsWithChildren<{ list: RefObject<HTMLElement | null> }>> {
  override getSnapshotBeforeUpdate(): Mark | null {
    const list = this.props.list.current
    const edge = list?.parentElement?.getBoundingClientRect().top ?? 0
    const blocks = [...(list?.children ?? [])]
    const first = blocks.findIndex((block) => block.getBoundingClientRect().bottom > edge)
    // The first visible block may itself lose entries, so the next one serves as the mark.
    const block = blocks[first + 1] ?? blocks[first]
    return block ? { block, top: block.getBoundingClientRect().top } : null
  }

  override componentDidUpdate(_: unknown, __: unknown, mark: Mark | null) {
    const scroller = this.props.list.current?.parentElement
    if (!scroller || !mark?.block.isConnected) return
    const shift = mark.block.getBoundingClientRect().top - mark.top
    if (Math.abs(shift) >= 1) scroller.scrollTop += shift
  }

  override render() {
    return this.props.children
  }
}
