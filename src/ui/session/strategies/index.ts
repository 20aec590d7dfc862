export { getStartupStrategy } from './registry'
export {
  formatStrategyError,
  isStrategyError,
  type StartupStrategyContext,
  type StrategyChoice,
  type StrategyOption,
} from './strategy'
