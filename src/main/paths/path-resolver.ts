import { dirname, join, resolve } from 'node:path'
import { BRAND } from '../../shared/brand.ts'
import type { ReleaseChannel } from '../../shared/settings/settings.ts'

/** Outlives a purge: it remembers what still has to be deleted elsewhere. */
export const PENDING_REMOTE_DELETION_FILE = 'pending-remote-deletion.json'

/** Names every file and folder of the data folder. It reads and writes nothing. */
export class PathResolver {
  readonly root: string
  readonly channel: ReleaseChannel

  constructor(root: string, channel: ReleaseChannel) {
    this.root = resolve(root)
    this.channel = channel
  }

  get appDb(): string {
    return join(this.root, 'app.sqlite')
  }
  get entitiesDb(): string {
    return join(this.root, 'entities.sqlite')
  }
  /** Reserved for the daemon, which so far keeps no database. Named here only so that a purge would find it. */
  get agentRuntimeDb(): string {
    return join(this.root, 'runtime.sqlite')
  }
  get settingsFile(): string {
    return join(this.root, 'settings.json')
  }
  get bootLedgerFile(): string {
    return join(this.root, 'boot-ledger.json')
  }
  /** Copies of the databases, taken before they are migrated. */
  get backups(): string {
    return join(this.root, 'backups')
  }
  get rollouts(): string {
    return join(this.root, 'rollouts')
  }
  /** The working folder of tasks that were given none. */
  get workspace(): string {
    return join(this.root, 'workspace')
  }
  get logs(): string {
    return join(this.root, 'logs')
  }
  get mainLog(): string {
    return join(this.logs, 'main.log')
  }
  get agentdLog(): string {
    return join(this.logs, 'agentd.log')
  }
  /** Belongs to one launch: emptied at every start. */
  get runtimeDir(): string {
    return join(this.root, 'runtime')
  }
  get changeJournal(): string {
    return join(this.root, 'change-journal')
  }
  get artifacts(): string {
    return join(this.root, 'artifacts')
  }
  /** Copies of artifacts under their own names. The person may have edited one, so they outlive the launch. */
  get artifactReveals(): string {
    return join(this.root, 'artifact-reveals')
  }

  /** Beside the data folder, because the trees of isolated tasks are the person's work. */
  get managedWorktrees(): string {
    return join(dirname(this.root), `${BRAND.name} Managed Worktrees`, this.channel)
  }

  get managedDirectories(): string[] {
    return [
      this.root,
      this.backups,
      this.rollouts,
      this.workspace,
      this.logs,
      this.runtimeDir,
      this.changeJournal,
      this.artifacts,
      this.artifactReveals,
      this.managedWorktrees,
    ]
  }

  /** Where the data folder goes when the person sets it aside. */
  brokenSibling(time: number): string {
    return `${this.root}.broken-${time}`
  }
}
