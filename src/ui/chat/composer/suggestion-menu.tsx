import { type ReactNode, useEffect, useRef } from 'react'
import styles from './suggestion-menu.module.css'

export interface Suggestion {
  key: string
  icon?: ReactNode
  name: string
  detail: string
  /** Enter, or a mouse press. */
  choose(): void
  /** Tab. */
  complete(): void
}

interface Props {
  /** The rows' ids are this, "-" and their index. */
  id: string
  label: string
  suggestions: Suggestion[]
  selectedIndex: number
}

/** The files or commands above the composer. The focus stays in the text box, which handles the keys. */
export function SuggestionMenu({ id, label, suggestions, selectedIndex }: Props) {
  const menu = useRef<HTMLDivElement>(null)
  useEffect(() => {
    menu.current?.children[selectedIndex]?.scrollIntoView({ block: 'nearest' })
  }, [selectedIndex])

  return (
    <div ref={menu} id={id} className={styles.menu} role="listbox" aria-label={label} tabIndex={-1}>
      {suggestions.map(({ key, icon, name, detail, choose }, index) => (
        <div
          key={key}
          id={`${id}-${index}`}
          role="option"
          tabIndex={-1}
          aria-selected={index === selectedIndex}
          onMouseDown={(event) => {
            event.preventDefault()
            if (event.button === 0) choose()
          }}
        >
          {icon}
          <b>{name}</b>
          <span>{detail}</span>
        </div>
      ))}
    </div>
  )
}
