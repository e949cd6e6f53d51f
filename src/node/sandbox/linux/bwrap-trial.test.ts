import { expect, test } from 'vitest'
import { whyBwrapFails } from './bwrap-trial.mjs'

test.each([
  ['', false, 'Install the package "bubblewrap"'],
  [
    'bwrap: Unknown option --disable-userns\n',
    false,
    '--disable-userns". Orvo needs bubblewrap 0.8 or newer',
  ],
  ['bwrap: setting up uid map: Permission denied', true, 'sudo tee /etc/apparmor.d/bwrap'],
  ['bwrap: loopback: Failed RTM_NEWADDR: Operation not permitted', true, 'sudo tee /etc/apparmor.d/bwrap'],
  ['bwrap: Creating new namespace failed: Operation not permitted', false, 'This system forbids'],
])(
  'when bwrap says "%s" (AppArmor restricts it: %s), the person reads what mends it',
  (complaint, isRestricted, mends) => {
    expect(whyBwrapFails(complaint, isRestricted)).toContain(mends)
  },
)
