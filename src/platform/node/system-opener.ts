import { execFile, spawn } from 'node:child_process'
import { stat } from 'node:fs/promises'
import { dirname, isAbsolute } from 'node:path'
import { promisify } from 'node:util'
import { childEnvironment } from '../../node/child-environment.ts'
import type { Outside } from '../contract.ts'
import { fault } from '../fault.ts'
import { log } from '../log.ts'

/** `xdg-open` may run as long as the program it started, so one that has not failed by then counts as a success. */
const OPENED_AFTER_MS = 3000

/** Prints the folder of the application that opens an address or a file by default. */
const WHICH_APPLICATION = `
ObjC.import('AppKit')
function run([target]) {
  const url = target.startsWith('/') ? $.NSURL.fileURLWithPath(target) : $.NSURL.URLWithString(target)
  return $.NSWorkspace.sharedWorkspace.URLForApplicationToOpenURL(url).path.js
}`

interface SystemOpenerOptions {
  os?: NodeJS.Platform
  /** The Chromium that our web engines run, once there is one. */
  engine?: () => string | undefined
}

/** Hands addresses and files to the system's own programs, without a shell between. */
export function systemOpener({ os = process.platform, engine }: SystemOpenerOptions = {}): Outside {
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

  /**
   * macOS hands what it opens to any running process of the application for it. Where our engines run the person's own
   * browser, that may be one of them, so a new process is asked for, which finds the person's by itself.
   */
  const openByDefault = async (target: string) => {
    const [engineApp] = /^.+?\.app(?=\/)/.exec(engine?.() ?? '') ?? []
    if (os !== 'darwin' || !engineApp) return open(target)
    const asked = promisify(execFile)('osascript', ['-l', 'JavaScript', '-e', WHICH_APPLICATION, target])
    const app = await asked.then(({ stdout }) => stdout.trim()).catch(() => '')
    return app === engineApp ? open('-na', engineApp, '--args', target) : open(target)
  }

  return {
    async openUrl(url) {
      const address = URL.canParse(url) ? new URL(url) : null
      if (!address || !/^https?:$/.test(address.protocol) || address.username || address.password)
        throw fault('BAD_INPUT', 'Only plain web addresses can be opened.')
      const failure = await openByDefault(address.href)
      if (failure) throw fault('FAILED', failure)
    },
    async openFile(path) {
      // Anything else could be taken for an address or an option.
      if (!isAbsolute(path)) return 'Only a whole path can be opened.'
      if (!(await stat(path).catch(() => null))) return 'The file is not there any more.'
      return openByDefault(path)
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
