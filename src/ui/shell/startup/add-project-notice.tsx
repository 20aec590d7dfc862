import { SetupCard } from './setup-card'

/** Stands where projects will be added. */
export function AddProjectNotice() {
  return (
    <SetupCard
      title="You're all set up"
      text="This version of Ivra can't add projects yet. Once it can, you'll open your first one here."
    />
  )
}
