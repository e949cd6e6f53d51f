import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import type { NewConversation } from '../../../src/main/ipc/services.ts'
import type { ReadyOrvo } from '../ready-orvo.ts'
import { goTo } from './interface.ts'

export const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
export const messageField = (page: Page) => page.getByRole('textbox', { name: 'Message Orvo' })
export const transcript = (page: Page) => page.getByRole('region', { name: 'Conversation transcript' })

/** The person's messages as the transcript shows them, those still on their way included. */
export const userMessages = (page: Page): Promise<string[]> =>
  page.getByRole('article', { name: 'User message' }).allTextContents()

/** Makes a task that works in the test's folder, and shows it. */
export async function openNewTask(orvo: ReadyOrvo, input: Partial<NewConversation> = {}) {
  const task = await orvo.createTask({ cwd: orvo.workspace, ...input })
  // By way of the home screen, so that nothing of the last task is taken for the new one.
  await goTo(orvo.page, '/')
  await transcript(orvo.page).waitFor({ state: 'detached' })
  await goTo(orvo.page, `/conversation/${task.id}`)
  await orvo.page.getByPlaceholder('Send a message…').waitFor()
  return task
}

/** Types a message and sends it, as soon as the composer takes one. */
export async function write(page: Page, text: string): Promise<void> {
  await messageField(page).fill(text)
  await button(page, 'Send message').click()
}

/** Drags files from the desktop onto the message field. */
export async function dropFiles(page: Page, files: string[]): Promise<void> {
  const { x = 0, y = 0 } = (await messageField(page).boundingBox()) ?? {}
  const session = await page.context().newCDPSession(page)
  const data = { items: [], files, dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', { type, x: x + 20, y: y + 10, data })
  }
  await session.detach()
}

/** Answers the file dialog that is about to open. */
export async function answerFileDialog(orvo: ReadyOrvo, path: string): Promise<void> {
  const dialog = await orvo.pageAt('https://orvo/')
  const closed = dialog.waitForEvent('close')
  const field = dialog.getByRole('textbox')
  // The first folder, when it has been listed, would come before the path that is being filled in.
  await expect.poll(() => field.inputValue()).not.toBe('')
  await field.fill(path)
  // The dialog may be gone before the key is released.
  await dialog.keyboard.press('Enter').catch(() => {})
  await closed
}
