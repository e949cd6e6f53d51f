/*
 * Supplies the wording for a task's limits and progress, for its receipt and for the questions it
 * puts to the person. Texts that belong to a state or a schedule sit in nested objects, so that a
 * caller finds them by key. The functions only insert what they are given, and do not trim or
 * check it.
 */
import { BRAND } from '../../../shared/brand.ts'
import { formatCount } from '../format/index.ts'

export const mission = {
  limits: 'Limits',
  start: 'Start Mission',
  limitsHint: 'Set how long this task may work and what it may spend',
  remove: 'Remove the limits',
  cardLabel: 'Limits for this task',
  timeLabel: 'Time limit',
  spendLabel: 'Spend limit',
  budgetLabel: 'Spent and worked so far',
  guidance: `Steer ${BRAND.shortName} while it works…`,
  needsAnswer: `${BRAND.shortName} needs your answer to go on…`,
  segmentBoundary: 'Segment checkpointed safely.',
  states: {
    running: 'Working',
    needs_you: 'Needs you',
    completed: 'Completed',
    completed_warnings: 'Completed with warnings',
    partial_time: 'Stopped at the time limit',
    partial_spend: 'Stopped at the spend limit',
    failed: 'Failed',
    stopped: 'Stopped',
  },
  checkpoint: 'Checkpoint',
  checkpointDone: (count: number) => `${count} done`,
  checkpointRemaining: (count: number) => `${count} remaining`,
  checkpointDoneLabel: 'Done',
  checkpointRemainingLabel: 'Remaining',
  unresolved: (work: string) => `Unresolved: ${work}`,
  // An empty `work` makes the inner expression an empty string, so the dash disappears with it: ""
  // ends at "continued", while "the tests" ends in "continued — the tests".
  continued: (work: string) => `${BRAND.shortName} continued${work && ` — ${work}`}`,
} as const

/**
 * `schedules` and `saved` have the same four keys, so a new schedule needs an entry in both.
 */
export const receipt = {
  label: 'Task receipt',
  activeDuration: (duration: string) => `${duration} active`,
  files: (count: number) => formatCount(count, 'file'),
  openResults: 'Open results',
  saveToRunAgain: 'Save to run again',
  runAgainLabel: 'Run this again:',
  runAgainGroupLabel: 'Run this again',
  schedules: { manual: 'Manually', daily: 'Daily', weekdays: 'Weekdays', weekly: 'Weekly' },
  saved: {
    manual: 'Saved. Find it in Library.',
    daily: 'Saved — runs every day. Find it in Library.',
    weekdays: 'Saved — runs on weekdays. Find it in Library.',
    weekly: 'Saved — runs every week. Find it in Library.',
  },
  saveFailed: 'That task could not be saved.',
} as const

export const approvals = {
  notNow: 'Decide later',
  decline: "Don't run",
  notNowHint: 'Keeps the question for later',
  declineHint: 'Refuses this action for good',
  allowForTask: 'For this task',
  // The quoted words repeat `allowForTask` by hand, so the two change together. `what` lands
  // before the full stop and should not bring its own.
  taskCovers: (what: string) => `For an hour, “For this task” allows ${what}.`,
  // The position is always 1, so a count of 3 reads "1 of 3".
  queued: (count: number) => `1 of ${count}`,
  waiting: 'Waiting for you',
  waitingDetail: 'Nothing ran. Answer whenever you are ready.',
  turnHeld: 'Paused — waiting on your answer.',
  turnDeclined: `You declined this, so ${BRAND.shortName} stopped here.`,
  itemHeld: 'Waiting for you — nothing ran.',
  nothingRan: 'Nothing ran.',
  resumedApproved: `You approved this, so ${BRAND.shortName} picked it back up.`,
  resumedDeclined: `You declined this, so ${BRAND.shortName} carried on without it.`,
} as const
