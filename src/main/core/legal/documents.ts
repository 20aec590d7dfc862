/// <reference types="vite/client" />

// Built into the program with their own line breaks, so that what users accepted is what this build holds.
export { default as PRIVACY_POLICY_TEXT } from '../../../../resources/legal/privacy-policy.txt?raw'
export { default as TERMS_OF_SERVICE_TEXT } from '../../../../resources/legal/terms-of-service.txt?raw'
