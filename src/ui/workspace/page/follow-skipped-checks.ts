import { notifications } from '@mantine/notifications'

/** Tells the user when commits no longer run a project's checks. Returns the function that stops it. */
export const followSkippedChecks = () =>
  WindowBridge.git.onChecksSkipped((directory) => {
    notifications.show({
      id: `skipped-checks:${directory}`,
      color: 'yellow',
      title: 'Commits skip the checks of pre-commit',
      message: `It was installed in the worktree of an agent, which is gone. To have the checks again, run "pre-commit install" in ${directory}.`,
      autoClose: false,
    })
  })
