import { readFileSync } from 'node:fs'
import { join } from 'node:path'

/**
 * Throws for a packaged application that was built with another major version of Node.js than runs now: the compiled
 * database library in it would not load. A package that names none, such as one that brings its own, is let through.
 */
export function refuseOtherNode(folder: string): void {
  const { builtWith } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'))
  if (!builtWith || builtWith.modules === process.versions.modules) return
  const message = `This copy needs Node.js ${parseInt(builtWith.node, 10)}, and this is ${process.versions.node}.`
  throw Object.assign(new Error(message), { code: 'OTHER_NODE' })
}
