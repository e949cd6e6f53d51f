/*
 * Draws a patch as a scrolling table with one row for each parsed line: its number, if it has one,
 * and its text with the marker kept. The row's kind decides its colours.
 */
import { memo } from 'react'
import { cn } from '../../foundation/kit/cn.ts'
import { ScrollBox } from '../../foundation/kit/sections/scroll-box.tsx'
import { type PatchRow, parsePatch } from './parse-patch.ts'

/**
 * Typed by every row kind, so a kind added to the parser fails to compile until it has a class
 * here.
 */
const PATCH_ROW_CLASS: Record<PatchRow['kind'], string> = {
  file: 'text-muted-foreground',
  add: 'bg-success/8 text-success',
  del: 'bg-destructive/8 text-destructive',
  hunk: 'bg-muted text-muted-foreground',
  ctx: 'text-foreground/85',
}

interface PatchTableProps {
  patch: string
  /** Long lines wrap, so that none is hidden beyond the edge. */
  wrap?: boolean
  className?: string
}

/**
 * The patch is parsed anew on each render; memo spares that while the patch, wrap and class name
 * stay the same.
 */
export const PatchTable = memo(function PatchTable({ patch, wrap, className }: PatchTableProps) {
  return (
    <ScrollBox className={cn('max-h-80', className)}>
      <table className="w-full font-mono text-xs leading-5">
        <tbody>
          {parsePatch(patch).map(({ kind, text, lineNumber }, row) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the rows of a patch never change places
            <tr key={row} className={PATCH_ROW_CLASS[kind]}>
              <td className="w-px pl-3 text-right text-muted-foreground">{lineNumber}</td>
              <td
                className={cn(
                  'select-text pr-4 pl-2.5',
                  wrap ? 'wrap-anywhere whitespace-pre-wrap' : 'whitespace-pre',
                )}
              >
                {text || ' '}
              </td>
            </tr>
          ))}
        </tbody>
      </table>
    </ScrollBox>
  )
})
