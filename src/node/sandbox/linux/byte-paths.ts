import { realpath } from 'node:fs/promises'

/**
 * File names on Linux need not be valid UTF-8. Code that must not miss any file holds paths as latin1 strings, one
 * character a byte; these functions convert between those and ordinary strings.
 */
export const toBytePath = (path: string): string => Buffer.from(path).toString('latin1')

export const fromBytePath = (path: string): string => Buffer.from(path, 'latin1').toString()

export const realPath = (path: string): Promise<string> => realpath(Buffer.from(path, 'latin1'), 'latin1')
