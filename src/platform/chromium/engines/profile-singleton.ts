import { existsSync, readlinkSync, rmSync, symlinkSync } from 'node:fs'
import { hostname } from 'node:os'
import { dirname, join } from 'node:path'

/**
 * By three links in a profile Chromium lets only one engine run on it. `SingletonLock` names the machine and the process
 * of that engine, and `SingletonSocket` a socket in the temporary folder, where it hears of later starts. These reach it
 * only if a link beside the socket says the same as `SingletonCookie`.
 */

/**
 * Whether a further start would hand over to the engine that runs on a profile; otherwise it would take the profile
 * from it. Systems clear their temporary folder of old links, but not of sockets in use, so that link is put back.
 */
export function canHandOver(profile: string): boolean {
  try {
    const socket = readlinkSync(join(profile, 'SingletonSocket'))
    const cookie = join(dirname(socket), 'SingletonCookie')
    if (!existsSync(socket)) return false
    // What the link names is no file, so only reading it tells that it is there.
    if (!targetOf(cookie)) symlinkSync(readlinkSync(join(profile, 'SingletonCookie')), cookie)
    return true
  } catch {
    return false // The folder has gone, or another program has removed the profile's own links.
  }
}

/** Undefined where there is no such link. */
function targetOf(link: string): string | undefined {
  try {
    return readlinkSync(link)
  } catch {
    return undefined
  }
}

/**
 * Removes the lock that an engine has left in a crash. Only for a profile that nobody else can be using. Chromium refuses
 * one that seems to be in use on another machine, as it does once this one has a new name. And when the machine has
 * started anew, Chromium ends whichever Chrome has got the engine's process number by now, the person's own included.
 */
export function removeStaleLock(profile: string): void {
  const lock = join(profile, 'SingletonLock')
  const isOfThisMachine = targetOf(lock)?.replace(/-\d+$/, '') === hostname()
  if (!isOfThisMachine || !existsSync(join(profile, 'SingletonSocket'))) rmSync(lock, { force: true })
}
