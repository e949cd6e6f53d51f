/*
 * Makes data folders that look long used, without playing every task. `playTask` runs one real
 * task and takes its log and messages; `seedTasks` then writes copies straight into the database,
 * the logs and the file store of a folder that no application is using. Each copy gets new ids
 * through `withNewIds`, which keeps a task's log and its messages in agreement.
 */
import { appendFileSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import {
  appendAudit,
  appendMessage,
  closeDb,
  listMessages,
  type MessageRecord,
  openDb,
  startConversation,
} from '../../src/main/db/index.ts'
import { ArtifactStore } from '../../src/main/documents/artifacts/artifact-store.ts'
import { rolloutFile } from '../../src/node/rollout-file.ts'
import { LOCAL_AGENT_ID, LOCAL_USER_ID, uuidv7 } from '../../src/shared/identifiers.ts'
import { call, say, think } from '../../tests/harness/provider/model-script.ts'
import { startReadyOrvo } from '../../tests/harness/ready-orvo.ts'

const TURNS = 20
const FILES = 3
const AUDIT_ROWS = 50
const YEAR_MS = 365 * 24 * 60 * 60 * 1000
/**
 * Matches lower-case ids only, and with the `g` flag `replace` reaches every one in a text.
 */
const ID = /[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}/g

/** What a task has left behind that the application itself has worked through. */
export interface PlayedTask {
  conversationId: string
  /**
   * Finds the log file, and is swapped for the copy's own thread in all that is copied.
   */
  threadId: string
  log: string
  messages: MessageRecord[]
}

/** Plays one task against the stand-in provider. To play them all would take hours, so the others are its copies. */
export async function playTask(home: string): Promise<PlayedTask> {
  const orvo = await startReadyOrvo({ home })
  try {
    const { id: conversationId, threadId } = await orvo.createTask({ cwd: orvo.workspace })
    for (let turn = 0; turn < TURNS; turn++) {
      // Two answers for each turn: the first calls a tool, the second speaks once the tool has
      // run.
      orvo.service.model(
        [think('First I look around.'), call('list_dir', { path: '.' })],
        [say('The oven was cold, and the dough had to wait. '.repeat(20))],
      )
      await orvo.send(conversationId, `What of loaf ${turn}? ${'It has to be ready by noon. '.repeat(10)}`)
      await orvo.settled(conversationId)
    }
    // The application still runs at this point, so its database is opened for reading only.
    const db = openDb({ path: join(orvo.root, 'app.sqlite'), readOnly: true })
    // The limit lies well above what 20 turns of questions and answers need.
    const messages = listMessages(db, conversationId, { limit: 1000 })
    closeDb(db)
    const log = readFileSync(rolloutFile(join(orvo.root, 'rollouts'), threadId), 'utf8')
    return { conversationId, threadId, log, messages }
  } finally {
    await orvo.end()
  }
}

/**
 * Adds a year of tasks to a data folder that the application has made and does not use now, and returns their ids. In
 * each of them the played task has happened `times` over.
 */
export async function seedTasks(
  root: string,
  played: PlayedTask,
  { count, times = 1 }: { count: number; times?: number },
): Promise<string[]> {
  const db = openDb({ path: join(root, 'app.sqlite') })
  const files = new ArtifactStore(join(root, 'artifacts'), join(root, 'artifact-reveals'))
  const ids = Array.from({ length: count }, () => uuidv7())
  for (const [index, conversationId] of ids.entries()) {
    const threadId = uuidv7()
    // Spreads the tasks evenly, oldest first: of 20, index 0 is a year old, index 10 half a year
    // and index 19 about 18 days. A single task is a year old.
    const at = Date.now() - Math.floor(YEAR_MS * (1 - index / count))
    const members = { userEntityId: LOCAL_USER_ID, agentEntityId: LOCAL_AGENT_ID }
    const task = { id: conversationId, threadId, title: `Task ${conversationId}`, cwd: root }
    startConversation(db, { ...task, ...members, createdByEntityId: LOCAL_USER_ID }, at)
    for (let time = 0; time < times; time++) {
      // Made anew for each repetition, so that the turns and messages of one do not share ids with
      // those of another; only the conversation and the thread stay the same throughout.
      const renewed = withNewIds([played.conversationId, conversationId], [played.threadId, threadId])
      // Repetitions add to the same file, so 25 of them make a log 25 times as long. The mode
      // matters only when the file is created.
      appendFileSync(rolloutFile(join(root, 'rollouts'), threadId), renewed(played.log), { mode: 0o600 })
      for (const { id, turnId, authorId, parts } of played.messages) {
        // A message without a turn keeps its empty value instead of being given an id.
        const said = { id: renewed(id), turnId: turnId && renewed(turnId), authorId, parts }
        appendMessage(db, { ...said, conversationId, threadId }, at)
      }
    }
    for (let row = 0; row < AUDIT_ROWS; row++) appendAudit(db, { ...AUDIT_ENTRY, threadId, at })
    for (let file = 0; file < FILES; file++) {
      const content = `# Note ${file} of ${conversationId}`
      const origin = { conversationId, producerTurnId: null, sourceReferences: [] }
      await files.createGenerated({ ...origin, name: `Note ${file}`, format: 'markdown', content })
    }
  }
  // The store and the database are closed before the ids are returned, so the caller can start an
  // application on the folder.
  await files.close()
  closeDb(db)
  return ids
}

/**
 * The same for every row; only the thread and the time are added.
 */
const AUDIT_ENTRY = {
  actor: 'agent',
  kind: 'command',
  subject: 'ls -l',
  rung: 1,
  decision: 'auto',
  payload: { cwd: '/', exitCode: 0 },
} as const

/** Gives each id in a text another one, always the same. */
function withNewIds(...known: [old: string, renewed: string][]): (text: string) => string {
  const ids = new Map(known)
  return text =>
    text.replace(ID, id => {
      // An id seen for the first time gets a new one, which is remembered for later texts too: if
      // A became B in the log, A becomes B in the messages.
      const renewed = ids.get(id) ?? uuidv7()
      ids.set(id, renewed)
      return renewed
    })
}
