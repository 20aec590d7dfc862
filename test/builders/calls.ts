export { type Calls as PlainCalls, callsOf as plainCallsOf } from '@main/core/calls/service-registry'
