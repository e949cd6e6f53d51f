import { execFileSync } from 'node:child_process'

/** Tests of whole processes run what lies in dist/, so it must be what is in src/. */
export default function build() {
  // A process of its own: with Vitest's NODE_ENV the page would get React's development build.
  const env = { ...process.env, NODE_ENV: 'production' }
  execFileSync(process.execPath, ['scripts/build.mjs'], { env, stdio: 'inherit' })
}
