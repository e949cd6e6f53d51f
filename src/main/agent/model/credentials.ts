/** The key for a model request, and where the request goes. */
export interface ProviderCredential {
  apiKey: string
  /** Only the account's credential has one: its service stands in for the provider. */
  baseUrl?: string
  /** To be called when the service takes no more requests for want of money: the next credential is another's. */
  onSpent?: () => void
  /** Sees the head of every answer, which tells whether the provider takes the key. */
  onAnswer?: (answer: Pick<Response, 'ok' | 'status'>) => Promise<void>
}

export interface CredentialProvider {
  getCredential(): Promise<ProviderCredential | null>
}

/** Whose money a request costs: the account's included allowance, or the person's own. */
export type CredentialSource = 'included' | 'own_key'

export const credentialSourceOf = ({ baseUrl }: ProviderCredential): CredentialSource =>
  baseUrl ? 'included' : 'own_key'

/** Asks one after the other, each time anew. */
export const firstAvailableCredential = (...providers: CredentialProvider[]): CredentialProvider => ({
  async getCredential() {
    for (const provider of providers) {
      const credential = await provider.getCredential()
      if (credential?.apiKey) return credential
    }
    return null
  },
})
