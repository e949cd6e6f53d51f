export { formatBytes, formatCount, formatMicroUsd } from './amounts.ts'
export { formatCompactAge } from './compact-age.ts'
export { useRelativeTimeTick } from './use-relative-time-tick.ts'
export { workspaceLabel } from './workspace-label.ts'
