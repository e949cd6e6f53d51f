// import script from './some-page.ts?script' gives the text of one plain script for a page, with all that the
// file imports; '?worker-script' gives the same for a worker thread of Node. Here is what makes that true for
// esbuild, which builds the application, and for Vite, which runs the tests.
import { resolve } from 'node:path'

const mark = /\.ts\?(worker-)?script$/
const targets = {
  script: { platform: 'browser', format: 'iife', target: 'chrome120' },
  // The main thread has to parse a worker's text and copy it, so it is kept small, and to one byte a character.
  'worker-script': { platform: 'node', format: 'cjs', target: 'node20', minify: true, charset: 'ascii' },
}

async function bundle(markedPath) {
  const at = markedPath.lastIndexOf('?')
  const { build } = await import('esbuild')
  const result = await build({
    entryPoints: [markedPath.slice(0, at)],
    bundle: true,
    write: false,
    charset: 'utf8',
    loader: { '.woff2': 'dataurl' },
    ...targets[markedPath.slice(at + 1)],
  })
  return result.outputFiles[0].text
}

export const pageScripts = {
  name: 'page-script',
  setup(build) {
    build.onResolve({ filter: mark }, ({ path, resolveDir }) => ({
      path: resolve(resolveDir, path),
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
    if (mark.test(id)) return `export default ${JSON.stringify(await bundle(id))}`
  },
}
