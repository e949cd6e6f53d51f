import { cn } from '../cn.ts'
import { IconTooltip } from '../popups/tooltip.tsx'
import { Button, type ButtonProps } from './button.tsx'

interface IconButtonProps extends ButtonProps {
  /** Its name for assistive technology, and its tooltip unless it has another. */
  label: string
  tooltip?: string
  keys?: string
}

/** A quiet button that shows only an icon. Disabled, it keeps its focus and its tooltip, which may say why. */
export function IconButton({
  label,
  tooltip = label,
  keys,
  variant = 'ghost',
  className,
  ...props
}: IconButtonProps) {
  return (
    <IconTooltip label={tooltip} keys={keys}>
      <Button
        variant={variant}
        size="icon-sm"
        aria-label={label}
        focusableWhenDisabled
        className={cn(
          'aria-disabled:cursor-default aria-disabled:opacity-50',
          variant === 'ghost' &&
            'text-muted-foreground aria-disabled:hover:bg-transparent aria-disabled:hover:text-muted-foreground',
          className,
        )}
        {...props}
      />
    </IconTooltip>
  )
}
