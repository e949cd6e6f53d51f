import { realpath } from 'node:fs/promises'

/**
 * Why a task cannot work in its folder any more, if so. A task keeps to the real path that the folder had when the
 * person chose it. A command can put a link there, or in the place of a folder above, and whoever followed it would give
 * the task whatever the link leads to.
 */
export async function whyReplaced(folder: string): Promise<string | undefined> {
  const real = await realpath(folder).catch(() => folder)
  if (real === folder) return undefined
  return `The folder ${folder} was replaced: it now leads to ${real}, where this task may not work. Put the folder back, or choose one for a new task.`
}
