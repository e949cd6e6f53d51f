/*
 * Works out what the browser's address field shows: the tab's own address, or the text typed over
 * it. Typed text is stored with the page it belongs to, so a navigation or a switch of tabs
 * uncovers the new address without an effect to clear the old text. Submitting hands an `open`
 * action to `act` and ends the editing.
 */
import { useRef, useState } from 'react'
import type { BrowserTabState, PersonBrowserAction } from '../../../shared/browser.ts'
import { withScheme } from './address.ts'

interface Editing {
  newTab: boolean
  /** What the person typed, and over which page. Once the tab shows another, the field shows its address. */
  typed?: { text: string; over: string }
}

export function useAddressField(
  tab: BrowserTabState | undefined,
  act: (action: PersonBrowserAction) => void,
) {
  const input = useRef<HTMLInputElement>(null)
  const [editing, setEditing] = useState<Editing>()
  // The id is part of it because two tabs can show the same address.
  const page = `${tab?.id}|${tab?.url}`
  const text = editing?.typed?.over === page ? editing.typed.text : (tab?.url ?? '')
  const close = () => setEditing(undefined)

  return {
    input,
    isEditing: editing !== undefined,
    text,
    // Carries `newTab` over, or the first key typed would turn a new tab's address into a
    // navigation of the current one.
    type: (typed: string) =>
      setEditing({ newTab: editing?.newTab ?? false, typed: { text: typed, over: page } }),
    focusAddress(): void {
      setEditing(editing ?? { newTab: false })
      input.current?.select()
    },
    focusForNewTab: () => setEditing({ newTab: true, typed: { text: '', over: page } }),
    submitAddress(): void {
      if (!text.trim()) return
      act({ kind: 'open', url: withScheme(text.trim()), ...(editing?.newTab && { newTab: true }) })
      close()
    },
    close,
  }
}

export type AddressField = ReturnType<typeof useAddressField>
