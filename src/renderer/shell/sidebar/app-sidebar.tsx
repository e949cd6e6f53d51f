/*
 * Draws the open sidebar and, beside it, the narrow rail that stands in while it is closed. It
 * fetches the task list, finds the open task from the address and passes both on to the groups of
 * rows. Above the rows are the identity block, search and "New task"; below them are links to
 * other screens. The actions for search and "New task" come from the owner, so that buttons and
 * shortcuts do the same.
 */
import { Search } from 'lucide-react'
import { memo } from 'react'
import { useNavigate } from 'react-router'
import { Button, type ButtonProps } from '../../foundation/kit/buttons/button.tsx'
import { cn } from '../../foundation/kit/cn.ts'
import { ErrorBanner } from '../../foundation/kit/feedback/error-banner.tsx'
import { Kbd } from '../../foundation/kit/feedback/kbd.tsx'
import { EdgeFade } from '../../foundation/kit/sections/edge-fade.tsx'
import { Sidebar } from '../../foundation/kit/sidebar/sidebar.tsx'
import { SidebarContent, SidebarHeader } from '../../foundation/kit/sidebar/sidebar-parts.tsx'
import { chordHint } from '../../foundation/shortcuts/index.ts'
import { DesktopTitleStrip } from '../chrome/desktop-title-strip.tsx'
import { useOpenTaskId } from '../routing/navigation.ts'
import { CollapsedIconRail } from './collapsed-icon-rail.tsx'
import { type Destination, useDestinations } from './destinations.ts'
import { NewTaskDot } from './new-task-dot.tsx'
import { OrgIdentity } from './org-identity.tsx'
import { TaskGroups } from './task-groups.tsx'
import { useTaskList } from './use-task-list.ts'

/**
 * Both must keep their identity between renders, or the memo below has no effect.
 */
interface AppSidebarProps {
  onSearch: () => void
  onNewTask: () => void
}

/** Memoized, so that opening the palette does not draw every row and its menu again. */
export const AppSidebar = memo(function AppSidebar({ onSearch, onNewTask }: AppSidebarProps) {
  const destinations = useDestinations()
  // Taken here once and handed down to the rows, which are thereby spared a hook that would draw
  // them again at every change of screen.
  const navigate = useNavigate()
  const { tasks, error, refetch } = useTaskList()
  const openId = useOpenTaskId()
  // Stays undefined when no task is open, while the list has not loaded, when the open task is not
  // in it, or when the task has no folder. The last step turns null into undefined, as the prop
  // expects.
  const workspacePath = tasks?.find(({ id }) => id === openId)?.workspacePath ?? undefined

  // Rail and sidebar are both rendered, and the rail decides for itself to show nothing. Error and
  // tasks are independent: if loading again fails while older tasks are held, the banner stands
  // above the rows. Until there are tasks the groups are left out, so the note about an empty list
  // does not appear too early.
  return (
    <>
      <CollapsedIconRail onSearch={onSearch} onNewTask={onNewTask} />
      <Sidebar className="border-r-0">
        <nav aria-label="Tasks" className="flex min-h-0 flex-1 flex-col">
          <DesktopTitleStrip />
          <SidebarHeader className="gap-1 pt-0 pb-1">
            <OrgIdentity workspacePath={workspacePath} />
            <SidebarButton
              aria-label="Search tasks"
              className="h-8 bg-muted pr-1.5 font-normal text-muted-foreground hover:bg-accent"
              onClick={onSearch}
            >
              <Search />
              Quick search
              <Kbd className="ml-auto">{chordHint('cmd+k')}</Kbd>
            </SidebarButton>
            <SidebarButton className="mt-1" onClick={onNewTask}>
              <NewTaskDot />
              New task
            </SidebarButton>
          </SidebarHeader>
          <SidebarContent className="scroll-pt-3 scroll-pb-7">
            <EdgeFade edge="top" className="z-10 -mb-3 h-3 shrink-0 from-ground" />
            {error && (
              <ErrorBanner
                title="Your tasks could not be loaded."
                reason={error.message}
                onRetry={refetch}
                className="mx-2 mt-3"
              />
            )}
            {tasks && <TaskGroups tasks={tasks} openId={openId} navigate={navigate} />}
            {/* There is no scroll bar here: that the last row fades out is the sign that more follow. */}
            <EdgeFade edge="bottom" className="mt-auto h-6 shrink-0 from-ground" />
          </SidebarContent>
          <div className="flex flex-col gap-0.5 p-2">
            {destinations.map(destination => (
              <SidebarFooterRow key={destination.label} {...destination} />
            ))}
          </div>
        </nav>
      </Sidebar>
    </>
  )
})

/**
 * When not active, the attribute has to be absent: React would write false out as "false", and the
 * styles for `aria-[current]` ask only whether it is there.
 */
function SidebarFooterRow({ label, Icon, active, go }: Destination) {
  return (
    <SidebarButton
      aria-current={active ? 'page' : undefined}
      className="text-muted-foreground aria-[current]:bg-accent aria-[current]:text-foreground"
      onClick={go}
    >
      <Icon />
      {label}
    </SidebarButton>
  )
}

/**
 * The class names are taken out of the props and merged, so a caller adds to the base style. The
 * other props come last and may replace the variant or the size.
 */
function SidebarButton({ className, ...props }: ButtonProps) {
  return (
    <Button
      variant="ghost"
      size="sm"
      className={cn('w-full justify-start gap-2 rounded-md px-2', className)}
      {...props}
    />
  )
}
