/** The product's identity and, below, every outside host that a build speaks to. The page's title repeats the name. */
export const BRAND = {
  name: 'Orvo',
  shortName: 'Orvo',
  urlScheme: 'orvo',
  sessionPartitionPrefix: 'persist:orvo-profile-',
  // Not to be changed: the platform serves the interface at this address, and the page's storage is keyed by it.
  appScheme: 'app',
  appHost: 'app',
  supportUrl: 'https://support.orvo.example/',
} as const

/** The hosted OAuth connection service: its consent pages and its API. */
export const CONSENT_HOSTS = ['connect.nango.dev', 'api.nango.dev'] as const

/** The only hosts a link of the interface may open in the person's browser; compared exactly. */
export const EXTERNAL_HOST_ALLOWLIST: readonly string[] = [
  new URL(BRAND.supportUrl).hostname,
  'docs.anthropic.com',
  'console.anthropic.com',
]

/** The update feed; its channels lie below it. */
export const FEED_BASE_URL = 'https://updates.orvo.example/updates'

/** The account service. A build that names none offers no sign-in. */
export const DEFAULT_ACCOUNT_ORIGIN = ''

/** The model provider, for those who bring their own key. */
export const PROVIDER_ORIGIN = 'https://api.anthropic.com'

/** Turns speech into text. */
export const TRANSCRIPTION_ORIGIN = 'https://api.openai.com'

/** The services behind the connectors. Each one's token goes to its own origin and to no other. */
export const CONNECTOR_ORIGINS = {
  github: 'https://api.github.com',
  google: 'https://www.googleapis.com',
  gmail: 'https://gmail.googleapis.com',
  slack: 'https://slack.com',
  notion: 'https://api.notion.com',
  linear: 'https://api.linear.app',
} as const
