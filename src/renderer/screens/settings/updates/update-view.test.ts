/*
 * Pins down how an updater state turns into a button action, a note and a failure text. The table
 * checks action and note together, as both follow from the state alone. Failures are tested apart,
 * because they also depend on the error of the request.
 */
import { expect, test } from 'vitest'
import type { UpdateState } from '../../../../shared/application.ts'
import { updateAction, updateFailure, updateNote } from './update-view.ts'

test.each<[UpdateState, ReturnType<typeof updateAction>, string | undefined]>([
  [{ phase: 'idle' }, 'check', undefined],
  [{ phase: 'idle', detail: 'Not in this build.' }, null, 'Not in this build.'],
  [{ phase: 'not_available' }, 'check', 'This is the newest version.'],
  [{ phase: 'available' }, null, undefined],
  [{ phase: 'blocked_by_work', version: '2' }, 'install', 'Version 2 is ready to install.'],
  [{ phase: 'downloaded', version: '2', detail: 'Try again.' }, 'install', 'Try again.'],
  [
    { phase: 'downloaded', version: '2', busyReason: 'a task is running' },
    null,
    'Restart when the current task finishes — Orvo will not interrupt it.',
  ],
])('in %j the button does %s, and the note is %j', (state, action, note) => {
  expect([updateAction(state), updateNote(state)]).toEqual([action, note])
})

test("the updater's failure comes before the request's, and neither is ever blank", () => {
  expect(updateFailure({ phase: 'error', detail: 'No server.' }, new Error('Refused.'))).toBe('No server.')
  expect(updateFailure({ phase: 'error' }, null)).toBe('Updates could not be checked.')
  // A message of nothing but blanks is trimmed away, and the general text takes its place.
  expect(updateFailure({ phase: 'idle' }, new Error(' '))).toBe('Updates could not be checked.')
  // The detail of an idle updater is a note and not a failure.
  expect(updateFailure({ phase: 'idle', detail: 'Not in this build.' }, null)).toBeUndefined()
})
