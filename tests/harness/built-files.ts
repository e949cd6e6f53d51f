import { execFileSync } from 'node:child_process'
import { cpSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

// Tests and benchmarks both start in the repository's folder.
export const REPOSITORY = process.cwd()
export const MAIN = join(REPOSITORY, 'dist/main/index.js')
export const AGENTD = join(REPOSITORY, 'dist/agentd/index.js')

/** Runs before all tests: those of whole processes run what lies in dist/, so it must be what is in src/. */
export const setup = (): void => build()

/** Makes a folder the packaged application, which has no fixtures and opens no debug port. */
export const buildPackaged = (folder: string): void => build('--packaged', folder)

function build(...args: string[]): void {
  // With Vitest's NODE_ENV the page would get React's development build.
  const env = { ...process.env, NODE_ENV: 'production' }
  execFileSync(process.execPath, ['scripts/build.mjs', ...args], { env, stdio: 'inherit' })
}

/** Makes a folder a copy of what lies in dist/, under another version, for a test that changes or replaces it. */
export function copyBuild(folder: string, version: string): void {
  cpSync(join(REPOSITORY, 'dist'), join(folder, 'dist'), { recursive: true })
  symlinkSync(join(REPOSITORY, 'node_modules'), join(folder, 'node_modules'))
  const main = 'dist/main/index.js'
  const built = JSON.stringify(JSON.parse(readFileSync(join(REPOSITORY, 'package.json'), 'utf8')).version)
  writeFileSync(join(folder, main), readFileSync(MAIN, 'utf8').replaceAll(built, JSON.stringify(version)))
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ version, type: 'module', main }))
}
