import { execFile } from 'node:child_process'

/** Settings by which a repository has git run programs of its choice, even while git only reads. */
const PROGRAMS =
  '^(core\\.fsmonitor|diff\\.(.*\\.)?(external|command|textconv)|filter\\..*\\.(clean|process)|gpg\\.(.*\\.)?program)$'

/** Asks `git config`, which finds all of the repository's settings files and runs none of those programs. */
export function repositoryRunsPrograms(cwd: string): Promise<boolean> {
  const env = { GIT_CONFIG_GLOBAL: '/dev/null', GIT_CONFIG_NOSYSTEM: '1' }
  const args = ['config', '--get-regexp', PROGRAMS, '!^(true|false)?$']
  return new Promise(resolve => {
    // Exit code 1 means that no setting matches. After any other failure the repository is not trusted.
    execFile('/usr/bin/git', args, { cwd, env, timeout: 5000 }, error => resolve(error?.code !== 1))
  })
}
