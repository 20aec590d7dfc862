export { getStartupStrategy } from './registry'
export {
  formatStrategyError,
  isStrategyError,
  type StartupStrategy,
  type StartupStrategyContext,
  type StartupStrategyResult,
  type StrategyChoice,
  type StrategyOption,
  type StrategySeverity,
} from './strategy'
