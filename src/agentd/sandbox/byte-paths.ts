import { realpath } from 'node:fs/promises'

/**
 * File names on Linux need not be text. Where all of them must be met, paths are strings of bytes, one character
 * each; these turn them from and into what the rest of the daemon uses.
 */
export const bytes = (path: string): string => Buffer.from(path).toString('latin1')

export const text = (path: string): string => Buffer.from(path, 'latin1').toString()

export const realPath = (path: string): Promise<string> => realpath(Buffer.from(path, 'latin1'), 'latin1')
