export { DEFAULT_MODEL_REGISTRY, type ModelRegistryEntry } from './built-in-models'
export {
  agentModelLabel,
  builtInModelName,
  extractModelId,
  friendlyModelName,
  type ModelSettings,
  modelProviderLabel,
  normalizeModelChoice,
  parseModelPreference,
  resolveEffectiveModel,
  resolveRuntime,
  resolveShellType,
  SHELL_TYPES,
  serializeModelPreference,
} from './model-choice'
export {
  buildModelOptions,
  groupedModelOptions,
  type ModelOption,
  type ModelSelectData,
  sortModels,
} from './model-options'
export { getModelRegistry, parseJsonList, validateModelRegistryJson } from './model-registry'
export { buildPricingMultipliers, computeCostCents, type PricingMap, type UsageToPrice } from './pricing'
