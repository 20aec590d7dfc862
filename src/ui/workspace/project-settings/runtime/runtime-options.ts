import { ContainerShutdownBehavior, RuntimeTarget } from '@shared/schema/havrindel/v1/repository_window_pb'

const ALL_RUNTIME_TARGET_OPTIONS = [
  { value: `${RuntimeTarget.LOCAL}`, label: 'Local' },
  { value: `${RuntimeTarget.DEVCONTAINER_LOCAL}`, label: 'Dev Container (local Docker)' },
  { value: `${RuntimeTarget.DEVCONTAINER_REMOTE}`, label: 'Dev Container (remote Docker)' },
  { value: `${RuntimeTarget.DOCKER_SANDBOX}`, label: 'Docker Sandbox' },
]

const DEV_CONTAINER_TARGETS = [`${RuntimeTarget.DEVCONTAINER_LOCAL}`, `${RuntimeTarget.DEVCONTAINER_REMOTE}`]

export const CONTAINER_SHUTDOWN_OPTIONS = [
  { value: `${ContainerShutdownBehavior.ON_WINDOW_CLOSE}`, label: 'On window close' },
  { value: `${ContainerShutdownBehavior.MANUAL}`, label: 'Manual' },
]

export function runtimeTargetOptions(offersDevContainers: boolean) {
  return ALL_RUNTIME_TARGET_OPTIONS.filter(({ value }) => offersDevContainers || !DEV_CONTAINER_TARGETS.includes(value))
}
