import { customize, usage } from './customize.ts'
import { app, notFound, shortcuts, taskGroups } from './shell.ts'
import { home, onboarding } from './start.ts'
import { attachments, browser, conversation } from './task.ts'
import { approvals, mission, receipt } from './timeline.ts'

/** The texts that screens share, or that carry the product's vocabulary. Others stand in their component. */
export const COPY = {
  app,
  attachments,
  home,
  conversation,
  taskGroups,
  usage,
  mission,
  receipt,
  approvals,
  browser,
  customize,
  onboarding,
  notFound,
  shortcuts,
} as const

export { CONNECTION_STATUS } from './connections.ts'
export { STARTERS } from './starters.ts'
