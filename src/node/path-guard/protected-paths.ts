/**
 * Names of files that hold credentials, wherever they lie. These sources also go into the sandbox profile unchanged,
 * so they must use only syntax that both JavaScript and the profile language understand.
 */
export const CREDENTIAL_FILE_REGEXES: readonly string[] = [
  '^.*/[.]env($|[.].*$)',
  '^.*/[^/]*[.]pem$',
  '^.*/[^/]*[.]p12$',
  '^.*/[^/]*[.]pfx$',
  '^.*/[^/]*[.]key$',
  '^.*/id_[a-z0-9_]+$',
  '^.*/[^/]*[.]keychain($|/.*$)',
  '^.*/[.]npmrc$',
  '^.*/[.]pypirc$',
  '^.*/[.]netrc$',
  '^.*/[.]git-credentials$',
  '^.*/(credentials|credentials[.]json|secrets[.]json|auth[.]json|tokens[.]json)$',
]

/** A folder's name may hold a line feed, so the dot has to match that too. */
export const CREDENTIAL_FILE_PATTERNS: readonly RegExp[] = CREDENTIAL_FILE_REGEXES.map(
  source => new RegExp(source, 's'),
)

/**
 * Files that the person's own tools or shell run later, outside the sandbox. Letter case is ignored because
 * the usual file system of a Mac ignores it.
 */
export const DEFERRED_EXECUTION_PATTERNS: readonly RegExp[] = [
  // All of it: besides hooks and settings, `commondir` or a plain file named .git sends git to those of another folder.
  /(^|\/)\.git(\/|$)/i,
  /(^|\/)\.husky(\/|$)/i,
  /(^|\/)(Makefile|GNUmakefile|CMakeLists\.txt|build\.gradle[^/]*|pom\.xml|Rakefile|justfile|Taskfile\.ya?ml)$/i,
  /(^|\/)package\.json$/i,
  /(^|\/)(pyproject\.toml|setup\.py|setup\.cfg|Cargo\.toml)$/i,
  /(^|\/)\.vscode\/(tasks|launch)\.json$/i,
  /(^|\/)\.idea(\/|$)/i,
  /(^|\/)\.envrc$/i,
  /(^|\/)(conftest\.py|jest\.setup\.[cm]?[jt]s|vitest\.setup\.[cm]?[jt]s)$/i,
  /(^|\/)(sitecustomize|usercustomize)\.py$/i,
  /(^|\/)(node_modules|venv|\.venv)\/\.bin(\/|$)/i,
  /(^|\/)(\.bashrc|\.zshrc|\.profile|\.bash_profile|\.zprofile|\.zshenv)$/i,
  /(^|\/)\.github\/workflows(\/|$)/i,
]

/** What neither a tool nor a sandboxed command reads or writes; "~/" stands for the home folder. */
const DEFAULT_READ_DENY_SUBPATHS: readonly string[] = [
  // Credentials of hosts and clouds.
  '~/.ssh',
  '~/.aws',
  '~/.gnupg',
  '~/.netrc',
  '~/.kube',
  '~/.docker',
  '~/.config/gcloud',
  '~/.azure',
  '~/.config/gh',
  '~/.config/git/credentials',
  '~/.cargo/credentials.toml',
  // Git reads its settings from either. They can hold tokens, and name programs that it runs.
  '~/.gitconfig',
  '~/.config/git/config',
  // Keychains, and the record of what the person allowed which application.
  '~/Library/Keychains',
  '/Library/Keychains',
  '~/Library/Application Support/com.apple.TCC',
  '/Library/Application Support/com.apple.TCC',
  '~/.local/share/keyrings',
  // The key to the X display: whoever has it can type and click as the person.
  '~/.Xauthority',
  // What sandboxed applications store.
  '~/Library/Containers',
  '~/Library/Group Containers',
  // Browsers: cookies, tokens, saved passwords.
  '~/Library/Application Support/Google/Chrome',
  '~/Library/Application Support/Chromium',
  '~/Library/Application Support/BraveSoftware',
  '~/Library/Application Support/Microsoft Edge',
  '~/Library/Application Support/Vivaldi',
  '~/Library/Application Support/Arc',
  '~/Library/Application Support/Firefox',
  '~/Library/Safari',
  '~/Library/Cookies',
  '~/Library/HTTPStorages',
  '~/.config/chromium',
  '~/.config/google-chrome',
  '~/.config/BraveSoftware',
  '~/.config/microsoft-edge',
  '~/.config/vivaldi',
  '~/.mozilla',
  // Password managers.
  '~/Library/Application Support/1Password',
  '~/Library/Application Support/Bitwarden',
  '~/.config/1Password',
  '~/.config/Bitwarden',
  '~/.password-store',
  // Whatever lies here is started at the next login.
  '~/Library/LaunchAgents',
  '/Library/LaunchAgents',
  '/Library/LaunchDaemons',
  '~/.config/autostart',
  '~/.config/systemd',
]

/** The default denied subtrees of one home folder, then the extra ones. */
export function resolveReadDenylist(homeDir: string, extra: readonly string[] = []): string[] {
  const defaults = DEFAULT_READ_DENY_SUBPATHS.map(path =>
    path.startsWith('~/') ? `${homeDir}/${path.slice(2)}` : path,
  )
  return dedupe([...defaults, ...extra])
}

/** Drops empty texts and repeats. */
export const dedupe = (values: readonly string[]): string[] =>
  [...new Set(values)].filter(value => value !== '')
