import type { ItemOf, ThreadItem } from '../../../shared/daemon/thread-items.ts'

export type PanelTab = 'artifacts' | 'browser' | 'results'

/** What a task has to show beside its conversation, each in the order it happened. */
export interface TaskOutput {
  files: ItemOf<'artifactCreated'>[]
  edits: ItemOf<'fileChange'>[]
  runs: ItemOf<'commandExecution'>[]
}

export const isOutput = ({ type }: ThreadItem): boolean =>
  type === 'artifactCreated' || type === 'fileChange' || type === 'commandExecution'

export const outputOf = (items: readonly ThreadItem[]): TaskOutput => ({
  files: items.filter(item => item.type === 'artifactCreated'),
  edits: items.filter(item => item.type === 'fileChange'),
  runs: items.filter(item => item.type === 'commandExecution'),
})

/** The browser is always there; the other tabs only once they hold something. */
export function tabsOf({ files, edits, runs }: TaskOutput): { tab: PanelTab; count: number }[] {
  const tabs = [
    { tab: 'artifacts', count: files.length },
    { tab: 'browser', count: 0 },
    { tab: 'results', count: edits.length + runs.length },
  ] as const
  return tabs.filter(({ tab, count }) => tab === 'browser' || count > 0)
}

export function shownTab(held: PanelTab, output: TaskOutput): PanelTab {
  const tabs = tabsOf(output)
  const shown = tabs.find(({ tab }) => tab === held) ?? tabs.find(({ count }) => count > 0)
  return shown?.tab ?? 'browser'
}

export interface ChosenFile {
  artifactId: string
  chosenAt: number
}

/** The chosen file, or the newest that was made under its name since then. Without a choice it is the newest of all. */
export function previewedFile({ files }: TaskOutput, choice: ChosenFile | undefined) {
  const completed = files.filter(({ status }) => status === 'completed')
  const chosen = completed.find(({ artifact }) => artifact.id === choice?.artifactId)
  if (!choice || !chosen) return completed.at(-1)
  const { name } = chosen.artifact
  return completed.findLast(item => item.artifact.name === name && item.createdAt > choice.chosenAt) ?? chosen
}
