import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig, type Plugin } from 'vite'
import { PACKAGED_CSP } from './src/main/scheme/content-policy.ts'

export default defineConfig({
  root: 'src/renderer',
  // Else a PostCSS configuration is looked for in the folders above as well, where a task may write: it would run here.
  css: { postcss: {} },
  plugins: [react(), tailwindcss(), contentPolicy(), renderBlockingEntry()],
  build: {
    outDir: '../../dist/renderer',
    emptyOutDir: true,
    // The default is meant for a network. These files come from the disk, and a bench watches first paint.
    chunkSizeWarningLimit: 1000,
  },
})

/** Lets nothing be painted before the entry script has applied the theme. The build drops this from index.html. */
function renderBlockingEntry(): Plugin {
  return {
    name: 'render-blocking-entry',
    transformIndexHtml: html => html.replace('<script type="module"', '$& blocking="render"'),
  }
}

/** Writes the policy into the built document too. The development server needs a laxer one, in its headers. */
function contentPolicy(): Plugin {
  // A document cannot say who may frame it.
  const content = PACKAGED_CSP.replace(/; frame-ancestors [^;]*/, '')
  const attrs = { 'http-equiv': 'content-security-policy', content }
  return {
    name: 'content-policy',
    apply: 'build',
    transformIndexHtml: () => [{ tag: 'meta', attrs, injectTo: 'head-prepend' }],
  }
}
