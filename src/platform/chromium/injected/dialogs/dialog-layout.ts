// The look and the helpers that message boxes and file dialogs share. The look is that of the interface's own dialogs.
import inter from '@fontsource-variable/inter/files/inter-latin-opsz-normal.woff2'

declare const postToHost: (message: string) => void

const style = `
@font-face { font-family: 'Inter Variable'; font-weight: 100 900; src: url(${inter}); }
:root {
  --paper: light-dark(#fcfcfb, #1d1d1d);
  --raised: light-dark(#ffffff, #262626);
  --ink: light-dark(#211f1c, #edebe8);
  --quiet: light-dark(#635f59, #b0aca6);
  --primary: light-dark(#40342a, #c6ac94);
  --line: light-dark(#e4ded8, #3b3b3b);
  --hover: light-dark(#f2eeea, #303030);
  --chosen: light-dark(#46320f1f, #ffffff1f);
  --alarm: light-dark(#b8322a, #f58f85);
}
* { box-sizing: border-box; }
/* The engine's scroll bars have arrows, which only drawing our own takes away. */
::-webkit-scrollbar { width: 10px; height: 10px; }
::-webkit-scrollbar-track { margin: 4px; }
::-webkit-scrollbar-thumb {
  min-height: 32px; border: 3px solid transparent; border-radius: 5px;
  background: color-mix(in oklab, var(--quiet) 35%, transparent) padding-box;
}
body {
  margin: 0; height: 100vh; padding: 24px; display: flex; flex-direction: column; gap: 12px;
  background: var(--paper); color: var(--ink); cursor: default; user-select: none;
  font: 14px/20px BlinkMacSystemFont, 'Inter Variable', 'Noto Sans', 'Liberation Sans', sans-serif;
}
h1 { margin: 0; font-size: 16px; font-weight: 500; line-height: 24px; }
p { margin: 0; }
button, input { font: inherit; color: inherit; }
button {
  padding: 5px 12px; border: 1px solid var(--line); border-radius: 8px; background: var(--raised); font-weight: 500;
}
button:hover { background: var(--hover); }
button.main { background: var(--primary); border-color: var(--primary); color: var(--paper); }
button.main:hover { opacity: 0.9; }
button:disabled { opacity: 0.4; pointer-events: none; }
input {
  min-width: 0; padding: 5px 10px; border: 1px solid var(--line); border-radius: 8px; background: var(--raised);
}
:focus-visible { outline: 3px solid color-mix(in oklab, var(--primary) 40%, transparent); outline-offset: 0; }
h1:focus { outline: none; }
::selection { background: color-mix(in oklab, var(--primary) 24%, transparent); }
.row { display: flex; align-items: center; gap: 8px; }
.grow { flex: 1; }
`

/** Adds the shared style, the dialog's own style and its content to the page. */
export function fill(more: string, ...content: Node[]): void {
  document.head.append(make('style', { textContent: style + more }))
  document.body.append(...content)
}

export function make<K extends keyof HTMLElementTagNameMap>(
  tag: K,
  members: Partial<HTMLElementTagNameMap[K]>,
  ...content: (Node | string)[]
): HTMLElementTagNameMap[K] {
  const element = Object.assign(document.createElement(tag), members)
  element.append(...content)
  return element
}

let keyDown = false
addEventListener('keydown', () => (keyDown = true), true)
for (const end of ['keyup', 'blur', 'pointerdown']) addEventListener(end, () => (keyDown = false), true)

/**
 * Posts a message that may close the dialog, but only once no key is down: a held Enter would go on to press a button
 * of whatever shows next. The timer lets the engine finish handling the key-up first.
 */
export function postAfterKeyUp(message: string): void {
  if (keyDown) addEventListener('keyup', () => setTimeout(postToHost, 0, message), { once: true })
  else postToHost(message)
}

export function onEscape(leave: () => void): void {
  addEventListener('keydown', event => {
    // An open question of the page itself is closed first, by the browser, and text that is being composed is dropped.
    if (event.key === 'Escape' && !event.isComposing && !document.querySelector('dialog[open]')) leave()
  })
}
