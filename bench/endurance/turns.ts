/** A person's day with one task after the other, played in the page against the stand-in provider. */

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { button, transcript, write } from '../../tests/harness/page/task-screen.ts'
import { call, pause, say, think } from '../../tests/harness/provider/model-script.ts'
import type { ReadyOrvo } from '../../tests/harness/ready-orvo.ts'

/** Plays one turn in the task that shows, to its end. `mark` is a word that no other turn has. */
type Turn = (orvo: ReadyOrvo, mark: string) => Promise<void>

const shows = ({ page }: ReadyOrvo, text: string) => transcript(page).getByText(text).waitFor()

async function ask(orvo: ReadyOrvo, mark: string, meanwhile?: () => Promise<void>): Promise<void> {
  orvo.service.model([say(`Finished ${mark}.`)])
  await write(orvo.page, `Work on ${mark}`)
  await meanwhile?.()
  await shows(orvo, `Finished ${mark}.`)
}

const longAnswer: Turn = (orvo, mark) => {
  const table = `| loaf | hours |\n|---|---|\n${`| ${mark} | 12 |\n`.repeat(5)}`
  const code = `\`\`\`ts\n${`const ${mark} = bake('rye', 12)\n`.repeat(5)}\`\`\``
  const answer = `## ${mark}\n\n${'Rye takes **its** time. '.repeat(30)}\n\n${table}\n${code}`
  orvo.service.model([think('I weigh it.'), say(answer), call('list_dir', { path: '.' })])
  return ask(orvo, mark)
}

const edit: Turn = (orvo, mark) => {
  const patch = `*** Begin Patch\n*** Add File: ${mark}.txt\n+${mark}\n*** End Patch`
  orvo.service.model([call('apply_patch', { patch })], [call('read_file', { path: `${mark}.txt` })])
  return ask(orvo, mark, () => button(orvo.page, 'Apply').click())
}

const harmlessCommand: Turn = (orvo, mark) => {
  orvo.service.model([call('shell_command', { cmd: 'ls -l' })])
  return ask(orvo, mark)
}

const approvedCommand: Turn = (orvo, mark) => {
  orvo.service.model([call('shell_command', { cmd: `echo ${mark} > log.txt; cat log.txt` })])
  return ask(orvo, mark, () => button(orvo.page, 'Run').click())
}

const stoppedAnswer: Turn = async (orvo, mark) => {
  const { here, release } = pause()
  orvo.service.model([say(`Begun ${mark}. `), here])
  await write(orvo.page, `Work on ${mark}`)
  await shows(orvo, `Begun ${mark}.`)
  await stop(orvo)
  release()
}

const stoppedCommand: Turn = async (orvo, mark) => {
  orvo.service.model([call('shell_command', { cmd: `touch ${mark}; sleep 600 & sleep 600` })])
  await write(orvo.page, `Work on ${mark}`)
  await button(orvo.page, 'Run').click()
  while (!existsSync(join(orvo.workspace, mark))) await sleep(10)
  await stop(orvo)
}

async function stop({ page }: ReadyOrvo): Promise<void> {
  await button(page, 'Stop this task').click()
  await button(page, 'Stop this task').waitFor({ state: 'detached' })
}

/**
 * Few of them ask, because the application refuses all approvals past 60 an hour. Their number shares no factor with
 * that of the tasks, so that the mix differs from task to task.
 */
export const TURNS: Turn[] = [
  edit,
  approvedCommand,
  stoppedCommand,
  ...Array.from({ length: 7 }, () => [longAnswer, harmlessCommand, ask, stoppedAnswer]).flat(),
]
