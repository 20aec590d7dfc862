export { callsOf as plainCallsOf } from '@main/core/calls/service-registry'
