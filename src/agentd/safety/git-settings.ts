import { execFile } from 'node:child_process'

/** Settings by which a repository has git run programs of its choice, even while git only reads. */
const PROGRAMS =
  '^(core\\.fsmonitor|diff\\.(.*\\.)?(external|command|textconv)|filter\\..*\\.(clean|process)|gpg\\.(.*\\.)?program|remote\\..*\\.uploadpack)$'

/** Asks git, who knows where its settings lie, and runs none of those programs to tell. */
export function repositoryRunsPrograms(cwd: string): Promise<boolean> {
  const env = { GIT_CONFIG_GLOBAL: '/dev/null', GIT_CONFIG_NOSYSTEM: '1' }
  const args = ['config', '--get-regexp', PROGRAMS, '!^(true|false)?$']
  return new Promise(resolve => {
    // 1 says that there are none. Whatever else goes wrong is no reason to trust the repository.
    execFile('/usr/bin/git', args, { cwd, env, timeout: 5000 }, error => resolve(error?.code !== 1))
  })
}
