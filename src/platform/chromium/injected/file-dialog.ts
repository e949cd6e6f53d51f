/*
 * Lets the person pick files, a folder or a place to save, while the other side does all reading
 * of folders. The dialog sends wishes as JSON through `say`, and the replies come back through the
 * global `hear`. A click on a folder only sends a `list` wish; the rows change when the listing
 * arrives and `show` rebuilds them. What gets taken depends on `shown`, `chosen` and the text in
 * `place` together, so code that changes one of them must keep the others in step and then call
 * `refresh`.
 */
import type { FileReply, FileWish, FileWords, Listing } from '../dialogs/dialog-messages.ts'
import { fill, make, onEscape, tellLast } from './dialog-layout.ts'

declare const words: FileWords

const say = (wish: FileWish) => tellLast(JSON.stringify(wish))

/**
 * A placeholder until the first listing arrives; its null parent keeps `up` from asking for
 * anything.
 */
let shown: Listing = { path: '', parent: null, entries: [] }
/**
 * Holds bare names within the shown folder, not paths, so it must be emptied whenever `shown`
 * changes. Only the 'files' task fills it.
 */
const chosen = new Set<string>()

const place = make('input', { className: 'grow', spellcheck: false, ariaLabel: 'Path' })
const up = make('button', { textContent: '↑', title: 'Enclosing folder', type: 'button' })
const list = make('div', { className: 'list' })
const reason = make('p', { className: 'reason', role: 'alert' })
const take = make('button', { textContent: words.button, className: 'main' })

/**
 * Dropping a final slash keeps the root from doubling it: '/' and 'etc' give '/etc', and '/home'
 * and 'a' give '/home/a'.
 */
const inside = (name: string) => `${shown.path.replace(/\/$/, '')}/${name}`
/**
 * Without a slash `lastIndexOf` gives -1, so the slice starts at 0 and returns the whole text.
 */
const nameIn = (path: string) => path.slice(path.lastIndexOf('/') + 1)

function enter(path: string): void {
  say({ wish: 'list', path })
}

function show(listing: Listing): void {
  // Read before `place` is overwritten below, so a typed file name survives a change of folder:
  // '/a/x.txt' becomes '/b/x.txt' on entering '/b'.
  const name = words.task === 'save' ? nameIn(place.value) || words.name : ''
  // Must come before `inside(name)`, which builds on the new folder's path.
  shown = listing
  chosen.clear()
  reason.textContent = ''
  place.value = name ? inside(name) : listing.path
  // Selects just the name at the end, so typing replaces it and leaves the folder.
  if (name) place.setSelectionRange(place.value.length - name.length, place.value.length)
  up.disabled = listing.parent === null
  list.replaceChildren(...listing.entries.map(entryRow))
  if (!listing.entries.length)
    list.append(make('p', { className: 'empty', textContent: 'This folder is empty.' }))
  list.scrollTop = 0
  refresh()
}

function entryRow({ name, folder }: Listing['entries'][number]): HTMLElement {
  const row = make(
    'button',
    {
      type: 'button',
      className: folder ? 'entry folder' : 'entry',
      disabled: !folder && words.task === 'folder',
    },
    make('span', { className: 'icon' }),
    make('span', { textContent: name, title: name }),
  )
  row.onclick = () => {
    if (folder) return enter(inside(name))
    if (words.task === 'files') {
      // `delete` returns false for a name that was not chosen, so one line toggles it.
      if (!chosen.delete(name)) chosen.add(name)
      row.ariaPressed = String(chosen.has(name))
      // With none or several chosen the field goes back to the folder's path; `paths` takes that
      // as the sign that nothing was typed.
      place.value = chosen.size === 1 ? inside([...chosen].join('')) : shown.path
    } else place.value = inside(name)
    refresh()
  }
  return row
}

/** A path typed by hand wins over what was clicked. */
const paths = () => (chosen.size > 1 && place.value === shown.path ? [...chosen].map(inside) : [place.value])

function refresh(): void {
  // In the 'files' task the bare folder path is no answer, but a typed path is, even with nothing
  // chosen.
  take.disabled = words.task === 'files' && !chosen.size && place.value === shown.path
  take.textContent = chosen.size > 1 ? `${words.button} (${chosen.size})` : words.button
}

/** A question over the dialog; answers what stands in its field, if it has one, once it is confirmed. */
function ask(question: string, confirm: string, field?: HTMLInputElement): Promise<string> {
  // Cancelling leaves the promise pending for good, so whatever the caller does after it runs only
  // on confirmation.
  return new Promise(resolve => {
    const no = make('button', { textContent: 'Cancel', type: 'button' })
    const yes = make('button', { textContent: confirm, className: 'main' })
    const form = make(
      'form',
      { method: 'dialog', onsubmit: () => resolve(field?.value ?? '') },
      make('p', { textContent: question }),
      ...(field ? [field] : []),
      make('div', { className: 'row end' }, no, yes),
    )
    const box = make('dialog', {}, form)
    no.onclick = () => box.close()
    // Confirming closes the box too, through the form's 'dialog' method, so this one handler
    // cleans up after both buttons.
    box.onclose = () => box.remove()
    document.body.append(box)
    box.showModal()
  })
}

const newFolder = make('button', {
  textContent: 'New folder',
  type: 'button',
  hidden: words.task === 'files',
  onclick: async () => {
    const name = await ask(
      'Name of the new folder',
      'Make folder',
      make('input', { ariaLabel: 'Name', required: true }),
    )
    // Reached only once confirmed, and `required` holds back an empty name.
    say({ wish: 'make', path: inside(name) })
  },
})

fill(
  `form.all { display: contents; }
   .list { flex: 1; overflow: auto; padding: 6px; border: 1px solid var(--line); border-radius: 12px; background: var(--raised); }
   .entry {
     display: flex; align-items: center; gap: 10px; width: 100%; margin-bottom: 1px; padding: 5px 10px;
     border: 0; border-radius: 7px; background: none;
   }
   .entry[aria-pressed='true'] { background: light-dark(#dfeafb, #2f4362); }
   .entry > :last-child { overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
   .icon { position: relative; flex: none; width: 12px; height: 15px; margin: 0 2px; border: 1.5px solid var(--quiet); border-radius: 2.5px; }
   .folder .icon { width: 16px; height: 11px; margin: 2px 0 0; border: 0; background: light-dark(#82b1f0, #6b93cf); }
   .folder .icon::before { content: ''; position: absolute; top: -2px; width: 7px; height: 4px; border-radius: 2px 2px 0 0; background: inherit; }
   .empty { padding: 40px; text-align: center; color: var(--quiet); }
   .reason { color: var(--alarm); }
   .reason:empty { display: none; }
   .end { justify-content: flex-end; }
   dialog { width: 380px; padding: 20px; border: 1px solid var(--line); border-radius: 14px; background: var(--paper); color: inherit; }
   dialog::backdrop { background: #0004; }
   dialog form { display: flex; flex-direction: column; gap: 14px; overflow-wrap: anywhere; }`,
  make(
    'form',
    {
      className: 'all',
      onsubmit: event => {
        // Keeps the submit from navigating the page. The form's other buttons have type 'button',
        // so `take` is its default button: Enter in the path field submits through it, and does
        // nothing while it is disabled.
        event.preventDefault()
        say({ wish: 'take', paths: paths(), replace: false })
      },
    },
    make('h1', { textContent: words.title }),
    make('div', { className: 'row' }, up, place),
    reason,
    list,
    make(
      'div',
      { className: 'row' },
      newFolder,
      make('span', { className: 'grow' }),
      make('button', { textContent: 'Cancel', type: 'button', onclick: () => say({ wish: 'cancel' }) }),
      take,
    ),
  ),
)

place.oninput = refresh
up.onclick = () => shown.parent !== null && enter(shown.parent)
onEscape(() => say({ wish: 'cancel' }))

/** Called by the main process. */
function hear(reply: FileReply): void {
  switch (reply.reply) {
    case 'listing':
      show(reply.listing)
      return
    case 'refused':
      // The listing and the choice stay as they are, so the person can correct the path and try
      // again.
      reason.textContent = reply.reason
      return
    case 'replace?':
      // Repeats the `take` wish for the path in the reply, this time with `replace` set.
      void ask(`“${nameIn(reply.path)}” is there already. Replace it?`, 'Replace').then(() =>
        say({ wish: 'take', paths: [reply.path], replace: true }),
      )
  }
}
// Set before the first wish goes out below, so that its reply finds `hear`.
Object.assign(globalThis, { hear })

place.focus()
enter('')
