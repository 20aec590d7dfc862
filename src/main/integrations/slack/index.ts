export { testSlackConnection } from './slack-api'
export { registerSlackNotificationService, sendTellIvraSlackNotification } from './slack-service'
