/*
 * Draws a reference tag as an inline chip with an icon and a label. readReference decides whether
 * the attributes suffice, and without a reference nothing is drawn.
 */
import { FileText, Plug, Sparkles, User } from 'lucide-react'
import { cn } from '../../../foundation/kit/cn.ts'
import type { WidgetProps } from '../pipeline/tag-registry.ts'
import { attributesOf } from '../pipeline/tree.ts'
import { readReference } from './reference.ts'
import { useWidgetHost } from './widget-host.ts'

/**
 * Looked up by the reference's type with no fallback, so a new type needs its icon here.
 */
const ICONS = { file: FileText, skill: Sparkles, plugin: Plug, person: User }
const CHIP =
  'inline-flex max-w-52 items-center gap-1 rounded-sm bg-muted px-1.5 align-middle font-medium text-ui'

export function RefChip({ node }: WidgetProps) {
  const { onOpenFile } = useWidgetHost()
  const reference = readReference(attributesOf(node))
  if (!reference) return null
  const { type, label, path } = reference
  const Icon = ICONS[type]
  const content = (
    <>
      <Icon className="size-3.5 text-muted-foreground" />
      <span className="truncate">{label}</span>
    </>
  )

  // readReference sets a path for files only, so other chips stay plain spans, as do files when
  // the host offers no way to open them.
  return path && onOpenFile ? (
    <button
      type="button"
      title={path}
      className={cn(CHIP, 'hover:bg-accent')}
      onClick={() => onOpenFile(path)}
    >
      {content}
    </button>
  ) : (
    <span title={path} className={CHIP}>
      {content}
    </span>
  )
}
