import { spawn } from 'node:child_process'
import { stat } from 'node:fs/promises'
import { dirname, isAbsolute } from 'node:path'
import { childEnvironment } from '../../node/child-environment.ts'
import type { Outside } from '../contract.ts'
import { fault } from '../fault.ts'
import { log } from '../log.ts'

/** `xdg-open` may run as long as the program it started, so one that has not failed by then counts as a success. */
const OPENED_AFTER_MS = 3000

/** Hands addresses and files to the system's own programs, without a shell between. */
export function systemOpener(os: NodeJS.Platform = process.platform): Outside {
  const opener = os === 'darwin' ? 'open' : 'xdg-open'

  /** Returns "" or why it did not open. */
  const open = (...args: string[]) =>
    new Promise<string>(resolve => {
      const child = spawn(opener, args, { env: childEnvironment(), detached: true, stdio: 'ignore' })
      const timer = setTimeout(resolve, OPENED_AFTER_MS, '')
      const end = (answer: string) => {
        clearTimeout(timer)
        resolve(answer)
      }
      child.once('error', () => end(`This system has no "${opener}" to open it with.`))
      child.once('exit', code => end(code === 0 ? '' : 'No application on this system could open it.'))
      child.unref()
    })

  return {
    async openUrl(url) {
      const address = URL.canParse(url) ? new URL(url) : null
      if (!address || !/^https?:$/.test(address.protocol) || address.username || address.password)
        throw fault('BAD_INPUT', 'Only plain web addresses can be opened.')
      const failure = await open(address.href)
      if (failure) throw fault('FAILED', failure)
    },
    async openFile(path) {
      // Anything else could be taken for an address or an option.
      if (!isAbsolute(path)) return 'Only a whole path can be opened.'
      if (!(await stat(path).catch(() => null))) return 'The file is not there any more.'
      return open(path)
    },
    showInFolder(path) {
      if (!isAbsolute(path)) return
      const shown = os === 'darwin' ? open('-R', path) : open(dirname(path))
      void shown.then(reason => {
        if (reason) log('warn', 'platform.show_failed', { reason })
      })
    },
    async openAutomationSettings() {
      if (os !== 'darwin') throw fault('NOT_HERE', 'Only a Mac has these settings.')
      const failure = await open('x-apple.systempreferences:com.apple.preference.security?Privacy_Automation')
      if (failure) throw fault('FAILED', failure)
    },
  }
}
