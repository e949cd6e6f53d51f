import { execFileSync } from 'node:child_process'

/** As `spawn` takes one. */
export interface SystemUser {
  uid?: number
  gid?: number
}

/** Whoever runs the tests or, where that is root, the system's "nobody". Root is spared what other users meet. */
export const ORDINARY_USER: SystemUser = process.getuid?.() === 0 ? { uid: 65534, gid: 65534 } : {}

/** Hands a folder over to a user, with all that is in it. */
export function giveTo({ uid, gid }: SystemUser, folder: string): void {
  if (uid !== undefined) execFileSync('chown', ['-R', `${uid}:${gid}`, folder])
}
