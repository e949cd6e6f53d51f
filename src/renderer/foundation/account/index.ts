export { SignInPanel } from './sign-in-panel.tsx'
export { useProviderKeyStatus } from './use-provider-key-status.ts'
