/*
 * Builds the connectors of the app and registers them in one registry. The adapters for outside
 * services get their credentials from two sources made here: a store for the pasted GitHub token
 * and a client for the cloud connections. Both are also handed out, the client directly and the
 * store inside PastedGitHubToken, so that what the person changes there reaches the adapters.
 */
import type { Secrets } from '../../platform/contract.ts'
import type { CloudProviderId } from '../../shared/connections.ts'
import type { ManagedAccountStore } from '../agent/account/managed-account-store.ts'
import { GitHubConnectorAdapter } from './cloud/github.ts'
import { GmailConnectorAdapter } from './cloud/gmail.ts'
import { GoogleCalendarConnectorAdapter } from './cloud/google-calendar.ts'
import { GoogleDriveConnectorAdapter, GoogleDriveUnavailableAdapter } from './cloud/google-drive.ts'
import { LinearConnectorAdapter } from './cloud/linear.ts'
import { NotionConnectorAdapter } from './cloud/notion.ts'
import { SlackConnectorAdapter } from './cloud/slack.ts'
import { ConnectorRegistry } from './connector-registry.ts'
import { CloudConnectClient } from './credentials/cloud-connect-client.ts'
import { CloudSecretProvider } from './credentials/cloud-secret-provider.ts'
import { CompositeSecretProvider } from './credentials/composite-secret-provider.ts'
import { ConnectorSecretStore } from './credentials/connector-secret-store.ts'
import { MacCalendarConnectorAdapter } from './mac/calendar.ts'
import { MacMailConnectorAdapter } from './mac/mail.ts'
import { MacRemindersConnectorAdapter } from './mac/reminders.ts'
import { MemoryConnectorAdapter } from './memory-connector.ts'
import { PastedGitHubToken } from './pasted-github-token.ts'

export interface ConnectorsOptions {
  /** Where the sealed file lies. */
  folder: string
  secrets: Secrets
  /**
   * Decides, through cloud.available, how GitHub and Google Drive are set up. That is read once,
   * while building.
   */
  account: ManagedAccountStore
  devFixtures: boolean
}

export interface Connectors {
  registry: ConnectorRegistry
  cloud: CloudConnectClient
  githubToken: PastedGitHubToken
}

export function createConnectors({ folder, secrets, account, devFixtures }: ConnectorsOptions): Connectors {
  const connectorSecrets = new ConnectorSecretStore(folder, secrets)
  const cloud = new CloudConnectClient({ account })
  // Each adapter gets its own provider over the one client, so they share what it remembers, while
  // evicting a token touches one provider only.
  const connection = (provider: CloudProviderId) => new CloudSecretProvider(cloud, provider)
  // The order is seen outside: list and statuses keep it. Without an account service, GitHub runs
  // on a pasted token alone and Google Drive on an adapter that reports itself unavailable, while
  // Gmail and the others keep their cloud provider and give its failure as the reason.
  const adapters = [
    new GitHubConnectorAdapter({
      secrets: cloud.available
        ? new CompositeSecretProvider(connection('github'), connectorSecrets)
        : connectorSecrets,
    }),
    new MacMailConnectorAdapter(),
    new MacCalendarConnectorAdapter(),
    new MacRemindersConnectorAdapter(),
    cloud.available
      ? new GoogleDriveConnectorAdapter({ secrets: connection('google-drive') })
      : new GoogleDriveUnavailableAdapter(),
    new GmailConnectorAdapter({ secrets: connection('gmail') }),
    new GoogleCalendarConnectorAdapter({ secrets: connection('google-calendar') }),
    new SlackConnectorAdapter({ secrets: connection('slack') }),
    new NotionConnectorAdapter({ secrets: connection('notion') }),
    new LinearConnectorAdapter({ secrets: connection('linear') }),
  ]
  const registry = new ConnectorRegistry()
  // Throws on a repeated id or a faulty operation, so one bad adapter makes createConnectors fail
  // as a whole.
  for (const adapter of adapters) registry.register(adapter)
  if (devFixtures) registry.register(fixtureConnector())
  return { registry, cloud, githubToken: new PastedGitHubToken(connectorSecrets) }
}

function fixtureConnector(): MemoryConnectorAdapter {
  const body = 'This fixture proves the connector bridge without external credentials.'
  const welcome = { id: 'welcome', title: 'Local connector ready', body, updatedAt: Date.now() }
  return new MemoryConnectorAdapter({ records: [welcome] })
}
