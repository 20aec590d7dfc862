export { DEFAULT_MODEL_REGISTRY, type ModelPricing, type ModelRegistryEntry } from './built-in-models'
export {
  agentModelLabel,
  extractModelId,
  friendlyModelName,
  type ModelPreference,
  type ModelSettings,
  modelProviderLabel,
  normalizeModelChoice,
  parseModelPreference,
  resolveEffectiveModel,
  resolveRoleModel,
  resolveRuntime,
  resolveShellType,
  serializeModelPreference,
} from './model-choice'
export {
  buildModelOptions,
  groupedModelOptions,
  type ModelOption,
  type ModelSelectData,
  type ModelSelectItem,
  sortModels,
} from './model-options'
export { getModelRegistry, parseJsonList, validateModelRegistryJson } from './model-registry'
export { buildPricingMultipliers, computeCostCents, type PricingMap } from './pricing'
