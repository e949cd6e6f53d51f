// Finds out whether bubblewrap can confine commands here, and what mends it if not. Plain JavaScript that needs nothing
// but Node, so that the set-up script can use it before anything is built.
import { readFileSync } from 'node:fs'

/** Has bwrap start a program that does nothing, with all that a command's sandbox asks of the system. */
export const TRIAL = [
  ...['--unshare-all', '--unshare-user', '--die-with-parent', '--cap-drop', 'ALL'],
  ...['--ro-bind', '/', '/', '--proc', '/proc', '--dev', '/dev'],
  ...['--disable-userns', '--remount-ro', '/proc', '--', '/bin/true'],
]

/**
 * What to tell the person when the trial failed.
 *
 * @param {string} complaint What bwrap printed; empty when there is no bwrap.
 * @param {boolean} isRestricted
 */
export function whyBwrapFails(complaint, isRestricted = appArmorRestricts()) {
  if (complaint === '') return '/usr/bin/bwrap is missing. Install the package "bubblewrap".'
  return `/usr/bin/bwrap cannot start: "${complaint.trim()}". ${remedyFor(complaint, isRestricted)}`.trim()
}

/**
 * @param {string} complaint
 * @param {boolean} isRestricted
 */
function remedyFor(complaint, isRestricted) {
  if (/unknown option/i.test(complaint)) return 'Orvo needs bubblewrap 0.8 or newer.'
  if (!/not permitted|permission/i.test(complaint)) return ''
  return isRestricted
    ? APPARMOR_PROFILE
    : 'This system forbids the user namespaces that a sandbox is made of.'
}

/** As Ubuntu does from 24.04 on. */
export function appArmorRestricts() {
  try {
    return readFileSync('/proc/sys/kernel/apparmor_restrict_unprivileged_userns', 'utf8').trim() === '1'
  } catch {
    return false // Other kernels have no such setting.
  }
}

const APPARMOR_PROFILE = `This system lets a program make a sandbox only if it has an AppArmor profile. To give it one, paste this into a terminal:

sudo tee /etc/apparmor.d/bwrap << 'END'
abi <abi/4.0>,
include <tunables/global>
profile bwrap /usr/bin/bwrap flags=(unconfined) {
  userns,
}
END
sudo apparmor_parser -r /etc/apparmor.d/bwrap`
