import { constants } from 'node:fs'
import { access } from 'node:fs/promises'

export const exists = (path: string) => allows(path, constants.F_OK)
export const isWritable = (path: string) => allows(path, constants.W_OK)

function allows(path: string, mode: number): Promise<boolean> {
  return access(path, mode).then(
    () => true,
    () => false,
  )
}
