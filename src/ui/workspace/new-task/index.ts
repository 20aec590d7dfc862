export { NewTaskLauncher } from './new-task-launcher'
