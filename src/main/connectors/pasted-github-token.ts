import { redactString } from '../log/index.ts'
import { fieldsOf, filledOrNull } from './cloud/answer-fields.ts'
import { GitHubConnectorAdapter } from './cloud/github.ts'
import { ConnectorRegistry } from './connector-registry.ts'
import { isProviderAuthFailure } from './credentials/cloud-secret-provider.ts'
import type { ConnectorSecretStore } from './credentials/connector-secret-store.ts'
import { isSendableToken, secretReferenceOf } from './credentials/secret-provider.ts'

const GITHUB_SECRET_REFERENCE = secretReferenceOf('github')
const REJECTED = 'GitHub rejected that token.'

/** The account that the token opens, or why it is not known to open one. */
type TokenVerdict = { account: unknown } | { refusal: string }

/** The personal token with which GitHub works without a cloud connection. */
export class PastedGitHubToken {
  readonly #store: ConnectorSecretStore
  /** Its own GitHub, which knows only this token: the usual one would answer from a cloud connection. */
  readonly #registry = new ConnectorRegistry()

  constructor(store: ConnectorSecretStore) {
    this.#store = store
    this.#registry.register(new GitHubConnectorAdapter({ secrets: store }))
  }

  /** Stores the token and tries it. One that is rejected gives way to the one before; one that could not be tried stays. */
  async set(token: string): Promise<TokenVerdict> {
    if (!isSendableToken(token.trim())) return { refusal: REJECTED }
    const before = await this.#store
      .withSecret(GITHUB_SECRET_REFERENCE, async stored => stored)
      .catch(() => undefined)
    await this.#store.setSecret(GITHUB_SECRET_REFERENCE, token)
    try {
      const { data: account } = await this.#registry.invoke('github', { operation: 'account.get', input: {} })
      const login = filledOrNull(fieldsOf(account).login)
      // The token works without its label.
      if (login) await this.#store.setSecretLabel(GITHUB_SECRET_REFERENCE, login).catch(() => {})
      return { account }
    } catch (error) {
      if (!isProviderAuthFailure(error)) {
        const cause = (error instanceof Error && redactString(error.message)) || 'network error'
        return { refusal: `The token was stored, but validating it failed: ${cause}` }
      }
      // The rejection is what the person has to hear, also when the token cannot be removed.
      const isAnother = before && before !== token.trim()
      const takeBack = isAnother ? this.#store.setSecret(GITHUB_SECRET_REFERENCE, before) : this.clear()
      await takeBack.catch(() => {})
      return { refusal: `${REJECTED} Check that it is valid and has the intended repository access.` }
    }
  }

  clear(): Promise<void> {
    return this.#store.revokeSecret(GITHUB_SECRET_REFERENCE)
  }
}
