/** Where a connector gets its credential. It never holds one: it uses it inside a callback. */
export interface SecretProvider {
  hasSecret(reference: string): Promise<boolean>
  /** Whose account the credential opens. */
  secretLabel?(reference: string): Promise<string | null>
  withSecret<T>(reference: string, use: (secret: string) => Promise<T>): Promise<T>
  revokeSecret(reference: string): Promise<void>
}

export const secretReferenceOf = (connectorId: string): string => `connector:${connectorId}:token`

/** Whether a header can carry the token. `fetch` refuses one that it cannot, and quotes it in its error. */
export const isSendableToken = (token: string): boolean => /^[!-~]+$/.test(token)
