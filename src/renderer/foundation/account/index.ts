export { useProviderKeyStatus } from './use-provider-key-status.ts'
