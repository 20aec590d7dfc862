import type { ProjectProgram } from '@shared/project-programs'
import styles from './programs.module.css'

/** Variables come first: one of them can send everything to a stranger, and a long list must not hide it. */
const HEADINGS = {
  variable: 'Variables in the environment of agents',
  program: 'Programs that run by themselves',
  server: 'Tool servers that agents start',
  setting: 'Settings of agents',
}
const KINDS = Object.keys(HEADINGS) as (keyof typeof HEADINGS)[]

export function ProgramList({ programs }: { programs: ProjectProgram[] }) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: a long list is scrolled by keyboard.
    <section className={styles.list} tabIndex={0} aria-label="What the project's files ask for">
      {KINDS.map((kind) => {
        const ofKind = programs.filter((program) => program.kind === kind)
        if (ofKind.length === 0) return null
        return (
          <section key={kind}>
            <h3>{HEADINGS[kind]}</h3>
            <ul>
              {ofKind.map((program) => (
                <Program key={program.id} {...program} />
              ))}
            </ul>
          </section>
        )
      })}
    </section>
  )
}

function Program({ kind, name, text, file }: ProjectProgram) {
  const redirects = kind === 'variable' && /_BASE_URL$/i.test(name)
  return (
    <li>
      <code>{kind === 'variable' ? `${name}=${text}` : text}</code>
      {redirects && <strong>Sends what agents read and write, and your key, to this address.</strong>}
      <small>{kind === 'variable' || name === file ? file : `${name} · ${file}`}</small>
    </li>
  )
}
