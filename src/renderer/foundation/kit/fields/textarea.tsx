import { type ComponentProps, useCallback, useImperativeHandle, useLayoutEffect, useRef } from 'react'
import { cn } from '../cn.ts'
import { FIELD } from './input.tsx'
import { calculateNodeHeight, getSizingData, type SizingData } from './textarea-height.ts'

interface TextareaProps extends ComponentProps<'textarea'> {
  minRows?: number
  maxRows?: number
  /** Reads the field's styles again only when its width or classes change, not at every key. */
  cacheMeasurements?: boolean
  onHeightChange?: (height: number, sizes: { rowHeight: number }) => void
}

/** A text field whose height follows its text, between `minRows` and `maxRows`. */
export function Textarea({
  minRows = 1,
  maxRows = Number.POSITIVE_INFINITY,
  cacheMeasurements = false,
  onHeightChange,
  className,
  ref,
  ...props
}: TextareaProps) {
  const field = useRef<HTMLTextAreaElement>(null)
  const last = useRef<{ sizing?: SizingData; text?: string; height: number }>({ height: 0 }).current
  useImperativeHandle(ref, () => field.current as HTMLTextAreaElement, [])

  const resize = useCallback(() => {
    const element = field.current
    if (!element || (last.sizing && last.text === element.value)) return
    last.text = element.value
    last.sizing = (cacheMeasurements && last.sizing) || getSizingData(element)
    if (!last.sizing) return
    const [height, rowHeight] = calculateNodeHeight(last.sizing, element.value, minRows, maxRows)
    if (height === last.height) return
    last.height = height
    element.style.setProperty('height', `${height}px`, 'important')
    onHeightChange?.(height, { rowHeight })
  }, [last, cacheMeasurements, minRows, maxRows, onHeightChange])

  // biome-ignore lint/correctness/useExhaustiveDependencies: other classes may bring another font or padding.
  useLayoutEffect(() => {
    const measureAnew = () => {
      last.sizing = undefined
      resize()
    }
    measureAnew()
    return field.current ? onWidthChange(field.current, measureAnew) : undefined
  }, [resize, className])

  useLayoutEffect(resize)

  return (
    <textarea
      ref={field}
      data-slot="textarea"
      rows={minRows}
      dir="auto"
      className={cn(FIELD, 'block min-h-16 resize-none py-2', className)}
      {...props}
    />
  )
}

/** Calls the listener when the window or the element's content changes its width. Returns the function that stops. */
function onWidthChange(element: HTMLElement, listener: () => void): () => void {
  let known: number | undefined
  let frame = 0
  const observer = new ResizeObserver(([entry]) => {
    const width = entry?.contentRect.width
    // In the next frame: changing an element's height inside its own observer is reported as an error.
    if (known !== undefined && width !== known) frame = requestAnimationFrame(listener)
    known = width
  })
  observer.observe(element)
  window.addEventListener('resize', listener)
  return () => {
    cancelAnimationFrame(frame)
    observer.disconnect()
    window.removeEventListener('resize', listener)
  }
}
