import { hash } from 'node:crypto'
import { mkdir, readdir, readFile, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import * as z from 'zod'
import { replaceFile } from '../../../node/replace-file.ts'

const receiptMembers = {
  /** The person's own checkout. */
  repositoryRoot: z.string(),
  commonGitDir: z.string(),
  path: z.string(),
  branch: z.string(),
  /** Where the worktree's own history starts. */
  baseCommit: z.string(),
  /** The owner: the thread of the task that coordinates. */
  taskId: z.string(),
}

const receiptSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('integration'), ...receiptMembers }),
  z.object({ kind: z.literal('child'), ...receiptMembers, childId: z.string() }),
])

/** Says what one managed worktree is. It is kept in a file, by which the worktree is found again after a relaunch. */
export type WorktreeReceipt = z.infer<typeof receiptSchema>

export async function writeReceipt(root: string, receipt: WorktreeReceipt): Promise<void> {
  const file = receiptFile(root, receipt)
  await mkdir(dirname(file), { recursive: true, mode: 0o700 })
  await replaceFile(file, `${JSON.stringify(receipt)}\n`)
}

export async function deleteReceipt(root: string, receipt: WorktreeReceipt): Promise<void> {
  await deletePickNote(root, receipt)
  await rm(receiptFile(root, receipt), { force: true })
}

/** As the files have them: none is verified yet. */
export async function readReceipts(root: string): Promise<WorktreeReceipt[]> {
  const folder = join(root, 'receipts')
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const names = (await readdir(folder)).filter(name => /^[0-9a-f]{64}\.json$/.test(name)).sort()
  const receipts: WorktreeReceipt[] = []
  for (const name of names) {
    try {
      receipts.push(parseReceipt(await readFile(join(folder, name), 'utf8')))
    } catch {
      // One damaged or just deleted file must not hide the other worktrees.
    }
  }
  return receipts
}

const parseReceipt = (json: string): WorktreeReceipt => receiptSchema.parse(JSON.parse(json))

const objectId = z.string().regex(/^[0-9a-f]{40}$/)

const cherryPickSchema = z.object({
  /** The integration branch's head before the pick. */
  onto: objectId,
  sourceCommits: z.array(objectId),
  begunAt: z.number(),
})

export type CherryPick = z.infer<typeof cherryPickSchema>

/** Notes what is about to be picked onto a worktree. A note that is still there later tells of a pick that was stopped. */
export const writePickNote = (root: string, receipt: WorktreeReceipt, pick: CherryPick): Promise<void> =>
  replaceFile(pickNote(root, receipt), JSON.stringify(pick))

export async function readPickNote(root: string, receipt: WorktreeReceipt): Promise<CherryPick | undefined> {
  const json = await readFile(pickNote(root, receipt), 'utf8').catch(() => undefined)
  return json === undefined ? undefined : cherryPickSchema.parse(JSON.parse(json))
}

export const deletePickNote = (root: string, receipt: WorktreeReceipt): Promise<void> =>
  rm(pickNote(root, receipt), { force: true })

const pickNote = (root: string, receipt: WorktreeReceipt): string => `${receiptFile(root, receipt)}.pick`

const receiptFile = (root: string, { commonGitDir, branch }: WorktreeReceipt): string =>
  join(root, 'receipts', `${hash('sha256', `${commonGitDir}\0${branch}`)}.json`)
