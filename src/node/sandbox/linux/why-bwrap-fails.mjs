// Plain JavaScript that needs nothing but Node: the set-up script tries the sandbox too, before anything is built.
import { readFileSync } from 'node:fs'

const MISSING = 'Install the package "bubblewrap".'

const TOO_OLD = 'It needs bubblewrap 0.8 or newer.'

const FORBIDDEN_BY_APPARMOR = `This system lets only programs with an AppArmor profile make a sandbox. Give it one by pasting these lines into a terminal:

sudo tee /etc/apparmor.d/bwrap << 'END'
abi <abi/4.0>,
include <tunables/global>
profile bwrap /usr/bin/bwrap flags=(unconfined) {
  userns,
}
END
sudo apparmor_parser -r /etc/apparmor.d/bwrap
`

const FORBIDDEN = 'This system forbids user namespaces, which a sandbox is made of.'

/**
 * Why commands cannot be confined, and what the person can do about it.
 *
 * @param {string} complaint What bwrap said when it was to start something; empty when there is no bwrap.
 * @returns {string}
 */
export function whyBwrapFails(complaint) {
  if (complaint === '') return `/usr/bin/bwrap is missing. ${MISSING}`
  return `/usr/bin/bwrap cannot start: "${complaint.trim()}". ${remedyOf(complaint)}`.trim()
}

/** @param {string} complaint */
function remedyOf(complaint) {
  if (/unknown option/i.test(complaint)) return TOO_OLD
  // Where AppArmor forbids it, bwrap gets its namespace, but no rights in there.
  if (!/permi(tted|ssion)/i.test(complaint)) return ''
  return appArmorForbids() ? FORBIDDEN_BY_APPARMOR : FORBIDDEN
}

function appArmorForbids() {
  try {
    return readFileSync('/proc/sys/kernel/apparmor_restrict_unprivileged_userns', 'utf8').trim() === '1'
  } catch {
    return false // A kernel without this restriction has no such setting.
  }
}
