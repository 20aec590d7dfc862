import { notifications } from '@mantine/notifications'
import { errorMessageOf } from '@shared/error-message'

/** Tells the user what did not work, and why. */
export const tellFailure = (title: string) => (error: unknown) => {
  notifications.show({ color: 'red', title, message: errorMessageOf(error), autoClose: 10_000 })
}
