export { AppHeader, HeaderDragStrip } from './chrome/app-header.tsx'
export { OrvoMark } from './chrome/orvo-mark.tsx'
export { taskPath } from './routing/navigation.ts'
export { TaskActionsMenu } from './task-menu/task-actions-menu.tsx'
