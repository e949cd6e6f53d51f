import { readdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { BRAND } from '../../shared/brand.ts'

/** Settings of a project's programs, passwords among them. */
export const ENV_FILE_REGEX = '^.*/[.]env($|[.].*$)'

/**
 * Templates of those, which hold names without values. Sandboxed commands may use them: a project's git would stop
 * half-way at one that it cannot replace.
 */
export const ENV_TEMPLATE_REGEX = '^.*/[.]env[^/]*[.](example|sample|template|dist)$'

/**
 * Names of files that hold credentials, wherever they lie. These sources also go into the sandbox profile unchanged,
 * so they must use only syntax that both JavaScript and the profile language understand.
 */
export const CREDENTIAL_FILE_REGEXES: readonly string[] = [
  ENV_FILE_REGEX,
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
  // Beside folders named objects and refs, a file of this name makes their folder a repository.
  /(^|\/)HEAD$/i,
  /(^|\/)\.(husky|githooks)(\/|$)/i,
  /(^|\/)\.pre-commit-config\.yaml$/i,
  /(^|\/)(Makefile|GNUmakefile|CMakeLists\.txt|build\.gradle[^/]*|pom\.xml|Rakefile|justfile|Taskfile\.ya?ml)$/i,
  /(^|\/)package\.json$/i,
  /(^|\/)(pyproject\.toml|setup\.py|setup\.cfg|Cargo\.toml)$/i,
  /(^|\/)\.vscode\/(tasks|launch|settings)\.json$/i,
  /(^|\/)\.idea(\/|$)/i,
  /(^|\/)\.envrc$/i,
  /(^|\/)(conftest\.py|jest\.setup\.[cm]?[jt]s|vitest\.setup\.[cm]?[jt]s)$/i,
  /(^|\/)(sitecustomize|usercustomize)\.py$/i,
  // Node also finds packages in the folders above a program's own, and in two of the home folder, even those that the
  // program could do without.
  /(^|\/)(\.?node_modules|\.node_libraries|\.?venv)(\/|$)/i,
  // Every shell reads what lies in the first. The second are npm's settings, which can name a program for `npm start`.
  /(^|\/)(\.nvm\/.*|etc\/npmrc)$/is,
  /(^|\/)\.(profile|bashrc|bash_(profile|login|logout|aliases|completion)|zshrc|zshenv|zprofile|zlogin|zlogout)$/i,
  // Fedora's .bashrc runs all that lies here.
  /(^|\/)\.bashrc\.d(\/|$)/i,
  // A function by the name of "fish_prompt" runs at every prompt.
  /(^|\/)fish\/(config\.fish|(conf\.d|functions)(\/.*)?)$/is,
  // Programs that are found by their bare name, and what starts with the desktop or with the person's session.
  /(^|\/)\.(xprofile|xsession(rc)?|xinitrc)$/i,
  /(^|\/)\.local\/(bin|share\/(systemd|bash-completion))(\/|$)/i,
  /(^|\/)environment\.d(\/|$)/i,
  /\.desktop$/i,
  // On Arch a browser takes flags from here, and one of them can name a program.
  /(^|\/)[^/]+-flags\.conf$/i,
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
  '~/.config/hub',
  '~/.vault-token',
  '~/.pgpass',
  '~/.my.cnf',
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
  '~/snap',
  '~/.var/app',
  // Browsers and mail: cookies, tokens, saved passwords.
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
  '~/.thunderbird',
  '~/Library/Thunderbird',
  // Password managers.
  '~/Library/Application Support/1Password',
  '~/Library/Application Support/Bitwarden',
  '~/.config/1Password',
  '~/.config/Bitwarden',
  '~/.config/op',
  '~/.password-store',
  // This application's own data.
  `~/.config/${BRAND.name}`,
  `~/Library/Application Support/${BRAND.name}`,
  // Its key for secrets, and the profile in which its next dialog opens.
  '~/.local/share/orvo',
  '~/.cache/orvo',
  '~/Library/Caches/com.orvo.desktop',
  // Whatever lies here is started at the next login.
  '~/Library/LaunchAgents',
  '/Library/LaunchAgents',
  '/Library/LaunchDaemons',
  '~/.config/autostart',
  '~/.config/systemd',
]

/** The same, where only the start of the name is known. */
const DENIED_NAME_STARTS: readonly string[] = [
  '~/.config/google-chrome-',
  '~/.config/microsoft-edge-',
  '~/.config/opera',
  '~/Library/Application Support/Google/Chrome ',
  '~/Library/Application Support/Microsoft Edge ',
  '~/Library/Application Support/com.operasoftware.',
  // The data folders of this application's channels. The worktrees of isolated tasks lie beside them, and stay open.
  ...['~/.config', '~/Library/Application Support'].flatMap(folder =>
    ['.broken-', ' Beta', ' Canary', ' Dev'].map(end => `${folder}/${BRAND.name}${end}`),
  ),
]

/** The default denied subtrees of one home folder, then the extra ones. */
export const resolveReadDenylist = (homeDir: string, extra: readonly string[] = []): string[] =>
  dedupe([...DEFAULT_READ_DENY_SUBPATHS.map(path => inHome(path, homeDir)), ...extra])

const inHome = (path: string, homeDir: string) => path.replace(/^~(?=\/)/, () => homeDir)

/**
 * The same, with what is there now of the names that are known only by their start. Each extra one counts as such a
 * name too: a data folder that was set aside as damaged stands beside its successor.
 */
export async function lookUpDenylist(homeDir: string, extra: readonly string[]): Promise<string[]> {
  const starts = DENIED_NAME_STARTS.map(path => inHome(path, homeDir))
  const setAside = dedupe(extra).map(path => `${path}.broken-`)
  const found = await Promise.all([...starts, ...setAside].map(entriesThatStart))
  return resolveReadDenylist(homeDir, [...extra, ...found.flat()])
}

async function entriesThatStart(path: string): Promise<string[]> {
  const folder = dirname(path)
  const names = await readdir(folder).catch(() => [])
  return names.filter(name => name.startsWith(basename(path))).map(name => join(folder, name))
}

/** Drops empty texts and repeats. */
export const dedupe = (values: readonly string[]): string[] =>
  [...new Set(values)].filter(value => value !== '')
