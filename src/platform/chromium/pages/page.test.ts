import { expect, test } from 'vitest'
import type { Modifier } from '../../contract.ts'
import { eventually, inPage, openWindow, startWeb } from '../web.fixture.ts'

test('a script runs out of the page’s reach, and an endless one ends alone', async () => {
  const { page } = await openWindow(startWeb(), { '/': '<script>window.mine = 1</script>' })
  await page.load('app://app/')
  expect(
    await page.run('({ mine: typeof mine, contentScript: typeof orvoContentScript, sum: [1, 2] })'),
  ).toEqual({
    mine: 'undefined',
    contentScript: 'undefined',
    sum: [1, 2],
  })
  await expect(page.run("throw new TypeError('Odd')")).rejects.toThrow('TypeError: Odd')
  // The loop never yields, while the promise on the next line leaves the page idle and never
  // settles, so there only the clock around the evaluation ends the wait.
  await expect(page.run('for (;;);', { timeoutMs: 300 })).rejects.toThrow('too long')
  await expect(page.run('new Promise(() => {})', { timeoutMs: 300 })).rejects.toThrow('too long')
  // An answer here also shows that the page outlived the endless loop with its state intact.
  expect(await inPage(page, 'return mine')).toBe(1)
})

test('keys type, submit and move as a keyboard does', async () => {
  const { page } = await openWindow(startWeb(), {
    '/': `<form onsubmit="submitted = field.value; return false"><input id=field autofocus></form><input id=next>
      <script>keys = []; addEventListener('keydown', e => keys.push([e.key, e.code, e.keyCode, e.ctrlKey]))</script>`,
  })
  await page.load('app://app/')
  await inPage(page, 'field.focus()')
  // Backspace removes the `c`, which leaves `aB7 ` with its space; Shift and `d` then make it `aB7
  // D`. Enter must come before Tab, as it submits only from the field.
  for (const key of ['a', 'B', '7', 'Space', 'c', 'Backspace']) await page.press(key)
  await page.press('d', ['shift'])
  await page.press('Enter')
  await page.press('Tab')
  await page.press('k', ['control'])
  const result = await inPage(
    page,
    'return { submitted, focus: document.activeElement.id, last: keys.at(-1) }',
  )
  expect(result).toEqual({ submitted: 'aB7 D', focus: 'next', last: ['k', 'KeyK', 75, true] })
  await expect(page.press('Nonsense')).rejects.toMatchObject({ code: 'BAD_INPUT' })
})

test('the browser’s own keys do nothing, and the page may use them all', async () => {
  // The timeout reads `defaultPrevented` after every listener has run, so the order in which
  // listeners were added does not matter.
  const { page } = await openWindow(startWeb(), {
    '/': `<script>stopped = []; addEventListener('keydown', e => setTimeout(() => stopped.push(e.defaultPrevented)))</script>`,
  })
  await page.load('app://app/')
  const strokes: [key: string, modifiers: Modifier[], stopped: boolean][] = [
    ['p', ['control'], true],
    ['n', ['control', 'shift'], true],
    ['F5', [], true],
    ['F12', [], true],
    ['F4', ['control'], true],
    ['Escape', ['shift'], true],
    ['Delete', ['control', 'shift'], true],
    ['Delete', ['control'], false],
    ['Escape', [], false],
    ['c', ['control'], false],
    ['z', ['control', 'shift'], false],
    ['a', [], false],
  ]
  for (const [key, modifiers] of strokes) await page.press(key, modifiers)
  // The page's timeouts may still be pending when the last `press` returns, hence the retry.
  await eventually(async () =>
    expect(await inPage(page, 'return stopped')).toEqual(strokes.map(([, , stopped]) => stopped)),
  )
})

test('a search counts, steps through and leaves no trace', async () => {
  const { page } = await openWindow(startWeb(), {
    '/': '<p>Tea, TEA (tea)<p hidden>tea<p>No coffee<script>/* tea */</script>',
  })
  await page.load('app://app/')
  const find = (text: string, begin: boolean, forward = true) => page.find(text, { begin, forward })
  expect(await find('tea', true)).toEqual({ matches: 3, current: 1 })
  expect(await find('tea', false)).toEqual({ matches: 3, current: 2 })
  expect(await find('tea', false, false)).toEqual({ matches: 3, current: 1 })
  // Stepping back from the first match wraps round to the third.
  expect(await find('tea', false, false)).toEqual({ matches: 3, current: 3 })
  // The parenthesis is matched literally, not as a pattern.
  expect(await find('(', true)).toEqual({ matches: 1, current: 1 })
  expect(await find('milk', true)).toEqual({ matches: 0, current: 0 })
  expect(await page.run('CSS.highlights.size')).toBe(0)
})

test('a picture shows the page as it is', async () => {
  const { page } = await openWindow(startWeb(), { '/': '<body style="background: red">' })
  await page.load('app://app/')
  const size = await page.run('[innerWidth, innerHeight]')
  const picture = await page.capture()
  // This holds only while one CSS pixel is one pixel of the picture.
  expect([picture?.width, picture?.height]).toEqual(size)
  // Byte 0 of a PNG signature is not ASCII; bytes 1 to 3 spell the name.
  expect(
    Buffer.from(picture?.png ?? [])
      .subarray(1, 4)
      .toString(),
  ).toBe('PNG')
})
