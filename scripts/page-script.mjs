// import script from './some-page.ts?script' gives the text of one plain script for a page, with all that the
// file imports. Here is what makes that true for esbuild, which builds the application, and for Vite, which runs
// the tests.
import { resolve } from 'node:path'

const mark = '?script'

async function bundle(file) {
  const { build } = await import('esbuild')
  const result = await build({
    entryPoints: [file],
    bundle: true,
    write: false,
    platform: 'browser',
    format: 'iife',
    target: 'chrome120',
    charset: 'utf8',
  })
  return result.outputFiles[0].text
}

export const pageScripts = {
  name: 'page-script',
  setup(build) {
    build.onResolve({ filter: /\.ts\?script$/ }, ({ path, resolveDir }) => ({
      path: resolve(resolveDir, path.slice(0, -mark.length)),
      namespace: 'page-script',
    }))
    build.onLoad({ filter: /./, namespace: 'page-script' }, async ({ path }) => ({
      contents: await bundle(path),
      loader: 'text',
    }))
  },
}

export const pageScriptsOfTests = {
  name: 'page-script',
  enforce: 'pre',
  async load(id) {
    if (id.endsWith(mark)) return `export default ${JSON.stringify(await bundle(id.slice(0, -mark.length)))}`
  },
}
