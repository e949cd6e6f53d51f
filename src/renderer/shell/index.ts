export { AppHeader, HeaderDragStrip } from './chrome/app-header.tsx'
export { TaskActionsMenu } from './task-menu/task-actions-menu.tsx'
