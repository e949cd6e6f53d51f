import { realpathSync } from 'node:fs'
import { resolve } from 'node:path'
import { BRAND } from '../shared/brand.ts'

/** The folder of our own code: two above `dist/main` and `dist/agentd`, as it is above this file. */
const code = realpathSync.native(resolve(import.meta.dirname, '../..'))

/** What an application consists of: on a Mac the whole bundle that its code lies in. */
export const bundleOf = (code: string): string => /^.+?\.app(?=\/)/.exec(code)?.[0] ?? code

/**
 * What no task may write, even in a folder that it was given: a changed line in there would run with the person's keys,
 * soon or at the next start. That includes the sources of a build from source, since `npm start` builds them.
 */
export const OWN_PROGRAM: readonly string[] = [bundleOf(code)]

export const whyClosedToWriting = (folder: string): string =>
  `No task may change ${BRAND.name} itself, which runs from ${folder}; to work on it, open another clone`
