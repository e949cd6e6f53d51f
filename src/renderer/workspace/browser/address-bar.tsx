/*
 * Shows the tab's address as a button that looks like a field, and swaps it for a real input while
 * the address is edited. The text and the editing state live in the AddressField passed in; this
 * component adds the keys and moves the focus between the two elements.
 */
import { Lock } from 'lucide-react'
import { type KeyboardEvent, useRef } from 'react'
import { flushSync } from 'react-dom'
import { COPY } from '../../foundation/copy/index.ts'
import { Input } from '../../foundation/kit/fields/input.tsx'
import { TruncateStart } from '../../foundation/kit/truncate-start.tsx'
import { splitAddress } from './address.ts'
import type { AddressField } from './use-address-field.ts'

/**
 * Shared by button and input, so the control keeps its name for a screen reader when they swap.
 */
const LABEL = 'Browser address'

export function AddressBar({ url, field }: { url: string; field: AddressField }) {
  const button = useRef<HTMLButtonElement>(null)

  function onKeyDown({ key, nativeEvent }: KeyboardEvent): void {
    // During composition with an input method, Enter and Escape belong to its candidate list and
    // must not submit or close.
    if (nativeEvent.isComposing || (key !== 'Enter' && key !== 'Escape')) return
    // The button takes the field's place and its focus. The key must not go on to press it.
    nativeEvent.preventDefault()
    // The swap has to be rendered before the next line runs. With an ordinary, batched update the
    // input would still be in place, the button's ref would be null and the focus would be lost.
    flushSync(key === 'Enter' ? field.submitAddress : field.close)
    button.current?.focus()
  }

  if (field.isEditing) {
    return (
      <Input
        ref={field.input}
        aria-label={LABEL}
        placeholder={COPY.browser.addressPlaceholder}
        value={field.text}
        autoFocus
        spellCheck={false}
        autoCorrect="off"
        autoCapitalize="off"
        className="h-7 px-2.5 md:text-ui"
        onChange={event => field.type(event.target.value)}
        onFocus={event => event.currentTarget.select()}
        onBlur={field.close}
        onKeyDown={onKeyDown}
      />
    )
  }
  // Text that is no URL comes back whole as the host, and an empty address gives an empty host,
  // which brings up the placeholder.
  const { secure, host, rest } = splitAddress(url)
  return (
    <button
      ref={button}
      type="button"
      aria-label={LABEL}
      title={url || undefined}
      onClick={field.focusAddress}
      className="flex h-7 w-full cursor-text items-center gap-1.5 rounded-md bg-input px-2.5 text-muted-foreground text-ui transition-colors hover:bg-accent"
    >
      {secure && <Lock className="size-3" />}
      {host ? (
        <TruncateStart className="max-w-full shrink-0 text-foreground">{host}</TruncateStart>
      ) : (
        COPY.browser.addressPlaceholder
      )}
      <span className="-ml-1.5 truncate">{rest}</span>
    </button>
  )
}
