/*
 * Drives the frame around the tasks: the sidebar with its groups and menus, the search palette,
 * the shortcuts, the routes and what is kept in localStorage. One Orvo serves all the tests, and
 * the callback of shareOrvo fills orvo, page and errors before the helpers read them. The hook
 * before each test resets the route alone, so a test that resizes the window or provokes an error
 * has to put that right itself. Tasks are made through orvo, behind the window's back, and reload
 * makes the sidebar show them.
 */
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import { goTo, routeOf, setTheme, setWindowSize, untilStill } from '../harness/page/interface.ts'
import { flawsOf } from '../harness/page/screen-checks.ts'
import { call, say } from '../harness/provider/model-script.ts'
import type { ReadyOrvo } from '../harness/ready-orvo.ts'
import { shareOrvo } from '../harness/shared-orvo.ts'

let orvo: ReadyOrvo
let page: Page
let errors: string[]
shareOrvo(shared => {
  orvo = shared.orvo
  page = shared.page
  errors = shared.errors
})
beforeEach(() => goTo(page, '/'))

const button = (name: string) => page.getByRole('button', { name, exact: true })
const route = () => routeOf(page)
const hasFocus = (name: string) => button(name).and(page.locator(':focus')).waitFor()
/**
 * The key is pasted between single quotes into the script, so it must not contain one. An absent
 * key gives null, which is how a test sees that an entry is gone.
 */
const stored = (key: string) => page.evaluate(`localStorage.getItem('${key}')`)

/** The sidebar hears of a task that a test made only when it asks again. */
async function reload(): Promise<void> {
  await page.reload()
  await button('Search tasks').waitFor()
}

async function chooseInMenu(title: string, item: string): Promise<void> {
  const sidebar = page.getByRole('navigation', { name: 'Tasks' })
  // A name given as a string is matched as a part, and Playwright refuses to act on two matches.
  // The title must therefore not occur in the name of another row in the sidebar.
  await sidebar.getByRole('button', { name: `Open ${title}` }).hover()
  await sidebar.getByRole('button', { name: `More options for ${title}` }).click()
  await page.getByRole('menuitem', { name: item }).click()
}

test('a task moves between the groups as it works, and keeps the name that is being typed for it', async () => {
  await page.getByText('No tasks yet.').waitFor()
  const task = await orvo.createTask({ title: 'Tidy up', cwd: orvo.workspace })
  let letItAsk = () => {}
  const mayAsk = new Promise<void>(resolve => {
    letItAsk = resolve
  })
  // The model's first step waits for mayAsk, so the task stays in the Working group until letItAsk
  // is called. That gives the test time to open the rename field there, and to finish the name
  // after the command has moved the task to Needs you.
  orvo.service.model([() => mayAsk, call('shell_command', { cmd: 'rm -rf build' })])
  await orvo.send(task.id, 'Tidy up.')
  await goTo(page, `/conversation/${task.id}`)
  await reload()
  await page.getByRole('list', { name: 'Working' }).getByRole('img', { name: 'Task is working' }).waitFor()
  expect(await page.getByText('The request was cancelled').count()).toBe(0)

  await chooseInMenu('Tidy up', 'Rename')
  const field = page.getByRole('textbox', { name: 'Task name' })
  // Blanks alone do not count as a name, so Save has to be disabled although the field is not
  // empty.
  await field.fill('   ')
  expect(await button('Save').isDisabled()).toBe(true)
  // This makes 195 characters: 10, then 35 times the 5 of "very ", then 10. The row is later
  // expected to end in "old build", so a name that was cut short would fail.
  await field.fill(` Tidy the ${'very '.repeat(35)}old build `)
  letItAsk()
  // While the name is being typed, the list may be hidden from the accessibility tree, where a
  // lookup by role would pass it over. Hidden elements are therefore included here, but not after
  // Enter.
  await page.getByRole('list', { name: 'Needs you', includeHidden: true }).waitFor()
  expect(await flawsOf(page)).toEqual([])
  await field.press('Enter')

  const row = page.getByRole('list', { name: 'Needs you' })
  await row.getByRole('button', { name: /^Open Tidy the very .* old build$/ }).waitFor()
  await row.getByRole('status', { name: 'Needs you' }).waitFor()
  await field.waitFor({ state: 'detached' })
  await goTo(page, '/nowhere')
  await page.getByRole('heading', { name: 'Nothing lives here' }).waitFor()
  expect(await flawsOf(page)).toEqual([])
  // The command was neither allowed nor declined. Interrupting the turn keeps it from waiting on
  // into the tests that follow.
  await orvo.mutate('threads.interrupt', { conversationId: task.id })
})

test('the open task can be archived and brought back, and deleting it leaves nothing in storage', async () => {
  const { id } = await orvo.createTask({ title: 'Old plan' })
  // Both keys contain the id, but under different prefixes, so deleting the task has to clear more
  // than one family of entries.
  const keys = [`orvo.composerDraft.conversation.${id}`, `quarn.conversationContextPane.draft.${id}.mode`]
  for (const key of keys) await page.evaluate(`localStorage.setItem('${key}', '"primary"')`)
  await reload()

  await chooseInMenu('Old plan', 'Save to run again')
  await page.getByText('That task could not be saved.').waitFor()

  await button('Open Old plan').click()
  await expect.poll(route).toBe(`/conversation/${id}`)
  await chooseInMenu('Old plan', 'Archive')
  await button('Open Old plan').waitFor({ state: 'detached' })
  await expect.poll(route).toBe('/')
  // Archiving the open task has led back to '/'. Undo returns the row but does not open the task,
  // so it is opened again in order that Delete, too, is tried on the open one.
  await button('Undo').click()

  await button('Open Old plan').click()
  await expect.poll(route).toBe(`/conversation/${id}`)
  await chooseInMenu('Old plan', 'Delete')
  await page
    .getByRole('dialog', { name: 'Delete this task?' })
    .getByRole('button', { name: 'Delete' })
    .click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await button('Open Old plan').waitFor({ state: 'detached' })
  expect(route()).toBe('/')
  expect(await Promise.all(keys.map(stored))).toEqual([null, null])
})

test('a row and its menu work by keyboard, and the focus comes back from the dialog', async () => {
  await orvo.createTask({ title: 'By keys' })
  await reload()
  await button('Open By keys').focus()
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  // Joining the locator with :focus makes the focus part of the lookup: the key is pressed only
  // once the menu item itself has it. The name field below is checked in the same way.
  await page.getByRole('menuitem', { name: 'Rename' }).and(page.locator(':focus')).press('Enter')
  const name = page.getByRole('textbox', { name: 'Task name' })
  await name.and(page.locator(':focus')).press('Escape')
  await hasFocus('More options for By keys')
  await chooseInMenu('By keys', 'Rename')
  // The shortcut for a new task is pressed inside the name field, which must not swallow it: the
  // field has to go.
  await name.press('ControlOrMeta+n')
  await name.waitFor({ state: 'detached' })
})

test('the palette finds tasks by their messages, tells two of one name apart, and works offline', async () => {
  const twins = [await orvo.createTask({ title: 'Menu' }), await orvo.createTask({ title: 'Menu' })]
  const field = page.getByRole('combobox', { name: 'Search tasks' })
  await page.keyboard.press('ControlOrMeta+k')
  // The word is searched for before a message contains it. If the palette kept that empty result,
  // the same search further down would fail.
  await field.fill('rhubarb')
  await page.getByText('No tasks found.').waitFor()
  await field.fill('')
  await field.press('Escape')
  for (const { id } of twins) {
    orvo.service.model([say('Rhubarb comes first.')])
    await orvo.send(id, 'What comes first?')
    // The first twin has to settle before the next script is set, or the two turns could take each
    // other's answers.
    await orvo.settled(id)
  }
  const archived = await orvo.createTask({ title: 'Rhubarb in 1999' })
  await orvo.mutate('conversations.archive', { conversationId: archived.id, archived: true })
  // This tells the page that it is offline without cutting the connection, so what is tried is how
  // the palette reacts to the event.
  await page.evaluate("dispatchEvent(new Event('offline'))")

  // The focus is put on a known button before the palette opens, so that its return can be checked
  // after Escape.
  await button('Library').focus()
  await page.keyboard.press('ControlOrMeta+k')
  const results = page.getByRole('group', { name: 'Results' }).getByRole('option')
  await page.getByRole('group', { name: 'Recent' }).waitFor()
  expect(await flawsOf(page)).toEqual([])
  await field.fill('rhubarb')
  // Exactly two rows must come, each with the title and then the passage that matched. The
  // archived task has the word in its title and would make a third.
  await expect
    .poll(() => results.allInnerTexts())
    .toEqual(Array(2).fill(expect.stringMatching(/^Menu\s+Rhubarb/)))
  await button('Archived').press('Enter')
  await expect.poll(() => results.allInnerTexts()).toEqual(['Rhubarb in 1999'])
  await field.fill('quinces')
  await page.getByText('No archived tasks found.').waitFor()
  await field.fill('rhubarb')
  await button('Current').press('Enter')
  await field.press('Escape')
  await hasFocus('Library')

  await page.keyboard.press('ControlOrMeta+k')
  const hits = await orvo.query<{ conversationId: string }[]>('conversations.search', { query: 'rhubarb' })
  // Nothing was typed since the palette was reopened, so these two results show that it kept the
  // word "rhubarb".
  await expect.poll(() => results.count()).toBe(2)
  // The first ArrowDown has to reach hits[0] and the second hits[1], in the order that the search
  // itself gives. As both tasks have the same name, the id in the route is what tells which one
  // opened.
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await field.press(key)
  await expect.poll(route).toBe(`/conversation/${hits[1]?.conversationId}`)

  await field.waitFor({ state: 'detached' })
  await page.keyboard.press('ControlOrMeta+k')
  await field.fill('theme: d')
  await page.getByRole('option', { name: 'Theme: Dark' }).click()
  await expect.poll(() => orvo.query('settings.get')).toMatchObject({ appearance: { scheme: 'dark' } })
})

test('a task is called by its name from the moment it is opened', async () => {
  await orvo.createTask({ title: 'Sweep up', cwd: orvo.workspace })
  await reload()
  // The observer is in place before the click and notes the heading after each batch of changes,
  // so a wrong name that stands for a moment is caught too. The handle leaves the array in the
  // page, where it goes on growing until jsonValue reads it.
  const names = await page.evaluateHandle<string[]>(`(() => {
    const names = []
    const note = () => names.push(document.querySelector('h1')?.textContent)
    new MutationObserver(note).observe(document.body, { childList: true, characterData: true, subtree: true })
    return names
  })()`)
  await button('Open Sweep up').click()
  await page.getByRole('heading', { name: 'Sweep up' }).waitFor()
  expect(await names.jsonValue()).not.toContain('New task')
})

test('the first frame has the stored theme', async () => {
  await setTheme(page, 'dark')
  // An init script runs in the new document before the page's own scripts, so its callback sees
  // the class of the root element at the first frame. Disposing of it keeps it out of later loads.
  const recorder = await page.addInitScript(
    'requestAnimationFrame(() => { globalThis.firstFrame = document.documentElement.className })',
  )
  await reload()
  await expect.poll(() => page.evaluate('globalThis.firstFrame')).toBe('dark')
  await recorder.dispose()
})

test('the sidebar is as wide as it was dragged, and closes when dragged away', async () => {
  const handle = page.getByRole('separator', { name: 'Resize sidebar' })
  // The handle stands at the right edge of the sidebar, so its x is the sidebar's width. Measuring
  // waits for stillness, since a box read during a movement gives a width in between.
  const edge = async () => {
    await untilStill(page)
    return (await handle.boundingBox())?.x
  }
  const dragTo = async (x: number) => {
    await handle.hover()
    await page.mouse.down()
    await page.mouse.move(x, 400, { steps: 3 })
    await page.mouse.up()
  }
  // Dragging to 500 ends at 360, the widest the sidebar gets. The value is stored as text, and the
  // reload shows that it is also read back.
  await dragTo(500)
  await expect.poll(() => stored('quarn.sidebar.width')).toBe('360')
  await reload()
  expect(await edge()).toBe(360)

  // Dragging to 100 closes the sidebar and must not be remembered as a width: the shortcut brings
  // it back at 360. One ArrowLeft then takes off 16, which gives 344.
  await dragTo(100)
  await page.getByRole('navigation', { name: 'Sidebar' }).waitFor()
  await page.keyboard.press('ControlOrMeta+b')
  await expect.poll(edge).toBe(360)
  await handle.press('ArrowLeft')
  await expect.poll(edge).toBe(344)
})

test('a narrow window, as there is after zooming in, has a sidebar that opens by shortcut and goes by itself', async () => {
  await setWindowSize(page, 700, 800)
  const sheet = page.getByRole('dialog', { name: 'Sidebar' })
  await page.keyboard.press('ControlOrMeta+b')
  await sheet.getByRole('button', { name: 'Search tasks' }).waitFor()
  await page.keyboard.press('ControlOrMeta+b')
  await sheet.waitFor({ state: 'detached' })
  await page.keyboard.press('ControlOrMeta+b')
  // Choosing an entry has to dismiss the sheet as well as change the route, without a further
  // shortcut.
  await sheet.getByRole('button', { name: 'Library' }).click()
  await expect.poll(route).toBe('/files')
  await sheet.waitFor({ state: 'detached' })
  await setWindowSize(page, 1200, 800)
})

test('shortcuts walk the history, lead to a new task and list themselves', async () => {
  await goTo(page, '/first')
  await button('Back to New task').waitFor()
  await goTo(page, '/organization')
  await expect.poll(route).toMatch(/^\/customize\//)
  // One step back from the screen that '/organization' led on to gives '/first'. The redirect must
  // therefore replace its entry in the history; an entry left behind would send the person forward
  // again.
  await button('Library').press('ControlOrMeta+[')
  await expect.poll(route).toBe('/first')

  await page.keyboard.press('ControlOrMeta+n')
  await expect.poll(route).toBe('/')

  await page.keyboard.press('ControlOrMeta+/')
  const sheet = page.getByRole('dialog', { name: 'Keyboard shortcuts' })
  await sheet.getByText('Toggle sidebar').waitFor()
  await page.keyboard.press('ControlOrMeta+/')
  await sheet.waitFor({ state: 'detached' })
})

test('damaged storage neither blanks the window nor repeats the first run', async () => {
  await goTo(page, '/nowhere')
  await page.getByRole('heading', { name: 'Nothing lives here' }).waitFor()
  // The values are broken in different ways: valid JSON with null inside, text that is not JSON,
  // and a string where a number belongs. The sidebar then starts at 252 and not at 300, and the
  // first run counts as done.
  await page.evaluate(`Object.assign(localStorage, {
    'orvo.appearance': '{"accent":null}', 'orvo.onboarding.done': '{', 'quarn.sidebar.width': '"300"',
  })`)
  await reload()
  await page.getByRole('heading', { name: 'Nothing lives here' }).waitFor()
  expect((await page.getByRole('separator', { name: 'Resize sidebar' }).boundingBox())?.x).toBe(252)
  expect(await stored('orvo.onboarding.done')).toBe('true')
})

test('a screen that throws says so, and can be reloaded', async () => {
  // The sidebar's frame asks for the window's width whenever it is drawn.
  await page.evaluate(
    "void Object.defineProperty(MediaQueryList.prototype, 'matches', { get() { throw new Error('Broken on purpose.') } })",
  )
  await page.keyboard.press('ControlOrMeta+b')
  await page.getByRole('heading', { name: 'This screen stopped working' }).waitFor()
  await page.getByText('Details').click()
  await page.getByText('Broken on purpose.').waitFor()
  // The getter goes on throwing for as long as this document lives, so the sidebar can be drawn
  // again only in a new one.
  await button('Reload screen').click()
  await button('Search tasks').waitFor()
  // The error was provoked, so it is taken off the list. Setting the length empties the very array
  // that shareOrvo handed out, where assigning a new one would leave that array as it was.
  errors.length = 0
})
