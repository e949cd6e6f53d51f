/*
 * Runs the storage module over a localStorage kept in a map. The tests change the map or the page
 * behind the module's back. That is how they play damaged text, another page, a blocked storage
 * and a full one.
 */
import { afterEach, expect, test, vi } from 'vitest'

afterEach(() => {
  vi.unstubAllGlobals()
  // The store keeps its state in module variables. Without the reset the next import would bring
  // back old listeners, and a flag that keeps it from listening on the new window.
  vi.resetModules()
})

async function openStore() {
  const stored = new Map<string, string>()
  const localStorage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => stored.set(key, text),
  }
  const page = Object.assign(new EventTarget(), { localStorage })
  vi.stubGlobal('window', page)
  return { stored, page, ...(await import('./store.ts')) }
}

test('a value stays the same object until its text changes, and damaged text reads as the fallback', async () => {
  const { stored, stableJson, writeJson } = await openStore()
  writeJson('folder', { name: 'a' })
  const first = stableJson('folder', null)
  writeJson('folder', { name: 'a' })
  expect(stableJson('folder', null)).toBe(first)
  stored.set('folder', '{"name":')
  expect(stableJson('folder', 'none')).toBe('none')
})

test('a listener hears its own key, and a storage that another page cleared', async () => {
  const { page, subscribeToKey, writeString } = await openStore()
  const heard: string[] = []
  const unsubscribe = subscribeToKey('a', () => heard.push('a'))
  subscribeToKey('b', () => heard.push('b'))
  writeString('a', 'text')
  unsubscribe()
  // A null key notifies the keys that still have listeners; "a" has none left, so only "b" is
  // added.
  page.dispatchEvent(Object.assign(new Event('storage'), { key: null }))
  expect(heard).toEqual(['a', 'b'])
})

test('with the storage switched off, what was written is read back', async () => {
  const { page, readString, removeKey, writeString } = await openStore()
  // Reaching for localStorage already throws, so reads, writes and the removal below all fall back
  // on the memory.
  Object.defineProperty(page, 'localStorage', {
    get() {
      throw new Error('Access is denied.')
    },
  })
  writeString('draft', 'Hello')
  expect(readString('draft', '')).toBe('Hello')
  removeKey('draft')
  expect(readString('draft', 'gone')).toBe('gone')
})

test('a write that a full storage refuses is still read back, so that a draft can be typed on', async () => {
  const { page, readString, writeString } = await openStore()
  writeString('draft', 'Hel')
  // Reading still works and would give the old "Hel", so the refused key must be served from
  // memory.
  page.localStorage.setItem = () => {
    throw new Error('The quota has been exceeded.')
  }
  writeString('draft', 'Hello')
  expect(readString('draft', '')).toBe('Hello')
})
