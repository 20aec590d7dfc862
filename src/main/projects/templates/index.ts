export { registerTemplateService } from './template-service'
