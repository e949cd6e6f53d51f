/*
 * Draws the plus in a filled circle that marks "New task" in sidebar and rail.
 */
import { Plus } from 'lucide-react'

export function NewTaskDot() {
  return (
    <span className="grid size-4 shrink-0 place-items-center rounded-full bg-primary text-primary-foreground">
      <Plus className="size-3 stroke-[2.5]" />
    </span>
  )
}
