export { createMcpRequestHandler } from './create-request-handler'
