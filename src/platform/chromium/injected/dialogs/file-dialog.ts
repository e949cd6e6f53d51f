/*
 * Draws the dialog for choosing files, a folder or a name to save under, and talks to the main
 * process in messages. `send` posts a request, and the answer comes back through `onReply`: a
 * folder's listing, a refusal or a question about replacing. The path field is what ties the parts
 * together: clicks on rows write into it, and `paths` reads it when the form is submitted. The
 * setup ends by asking for the first listing, when everything that handles the answer is in place.
 */
import type {
  FileDialogProps,
  FileDialogReply,
  FileDialogRequest,
  Listing,
} from '../../dialogs/dialog-messages.ts'
import { fill, make, onEscape, postAfterKeyUp } from './dialog-layout.ts'

declare const props: FileDialogProps

/** The name to save under, which goes along from folder to folder. */
let fileName = props.name

/**
 * Remembers the name in the path field before the folder changes. A path that ends in a slash has
 * no name, so the proposed one is used again.
 */
function send(request: FileDialogRequest): void {
  // A path that is taken may turn out to be that of a folder, which is then shown.
  if (request.type !== 'take') fileName = nameIn(pathField.value) || props.name
  postAfterKeyUp(JSON.stringify(request))
}

/**
 * An empty path means that no folder has been shown yet.
 */
let shown: Listing = { path: '', parent: null, entries: [] }
const chosen = new Set<string>()

const pathField = make('input', { className: 'grow', spellcheck: false, ariaLabel: 'Path' })
const up = make('button', { textContent: '↑', title: 'Enclosing folder', type: 'button' })
const list = make('div', { className: 'list' })
const reason = make('p', { className: 'reason', role: 'alert' })
/**
 * The only button of the main form without the type `button`, hence the one that Enter in the path
 * field presses, unless it is disabled.
 */
const take = make('button', { textContent: props.button, className: 'main' })

/**
 * Dropping a trailing slash keeps the entries of the root right: `/` and `etc` give `/etc`, not
 * `//etc`.
 */
const inside = (name: string) => `${shown.path.replace(/\/$/, '')}/${name}`
const nameIn = (path: string) => path.slice(path.lastIndexOf('/') + 1)

function enter(path: string): void {
  send({ type: 'list', path })
}

function show(listing: Listing): void {
  // Has to be read before the rows are replaced, which takes the focus from them.
  const focusedList = list.contains(document.activeElement)
  const name = props.mode === 'save' ? fileName : ''
  /** What the person has entered before there was a folder to show. */
  const early = shown.path ? '' : pathField.value
  shown = listing
  chosen.clear()
  reason.textContent = ''
  const path = name ? inside(name) : listing.path
  pathField.value = early || path
  // What is typed next takes the place of the name, and leaves its ending. Without a name it replaces the whole path.
  const [ending = ''] = /(?<=.)(\.tar)?\.[^.\s]+$/.exec(name) ?? []
  // For `/home/report.tar.gz` the selection runs from 19 − 13 = 6 to 19 − 7 = 12, which is
  // `report`. A name like `.bashrc` has no ending and is selected whole.
  if (!early) pathField.setSelectionRange(path.length - (name || path).length, path.length - ending.length)
  up.disabled = listing.parent === null
  list.replaceChildren(...listing.entries.map(entryRow))
  if (!listing.entries.length)
    list.append(make('p', { className: 'empty', textContent: 'This folder is empty.' }))
  list.scrollTop = 0
  // The row that was opened has gone.
  if (focusedList) (rows()[0] ?? pathField).focus()
  refresh()
}

function entryRow({ name, folder }: Listing['entries'][number]): HTMLElement {
  const row = make(
    'button',
    {
      type: 'button',
      className: folder ? 'entry folder' : 'entry',
      disabled: !folder && props.mode === 'folder',
    },
    make('span', { className: 'icon' }),
    make('span', { textContent: name, title: name }),
  )
  // A press by keyboard comes with a detail of 0 and always counts. Of a double-click only the
  // first click does, so it does not choose a file and drop it again.
  row.onclick = ({ detail }) => {
    // One click opens a folder, so a double-click's second falls on whatever lies there in that folder.
    if (detail > 0 && detail % 2 === 0) return
    if (folder) return enter(inside(name))
    if (props.mode === 'files') {
      // `delete` tells whether the name was chosen before, so a click toggles it.
      if (!chosen.delete(name)) chosen.add(name)
      row.ariaPressed = String(chosen.has(name))
      // With none or several chosen the field holds the folder's path, by which `paths` and
      // `refresh` can tell that nothing was typed over the choice.
      pathField.value = chosen.size === 1 ? inside([...chosen].join('')) : shown.path
    } else pathField.value = inside(name)
    // Setting the field from code fires no `input` event, so the button has to be updated here.
    refresh()
  }
  return row
}

const rows = () => [...list.querySelectorAll<HTMLElement>('button:enabled')]

/** The arrow keys walk from the path through the list and back. */
function moveFocus(event: KeyboardEvent): void {
  const step = { ArrowUp: -1, ArrowDown: 1 }[event.key]
  const stops = [pathField, ...rows()]
  // This is -1 for a button below the list or a field in a question, where the arrow keys are left
  // alone.
  const at = stops.indexOf(event.target as HTMLInputElement)
  if (!step || at < 0 || event.isComposing) return
  event.preventDefault()
  stops[at + step]?.focus()
}

/** A path typed by hand wins over what was clicked. */
const paths = () =>
  chosen.size > 1 && pathField.value === shown.path ? [...chosen].map(inside) : [pathField.value]

function refresh(): void {
  // When files are wanted, the folder's own path is no answer: something must be chosen or typed
  // first.
  take.disabled = props.mode === 'files' && !chosen.size && pathField.value === shown.path
  take.textContent = chosen.size > 1 ? `${props.button} (${chosen.size})` : props.button
}

/** Shows a modal question. Resolves, with the text of its field if it has one, only when it is confirmed. */
function ask(question: string, confirm: string, field?: HTMLInputElement): Promise<string> {
  return new Promise(resolve => {
    const no = make('button', { textContent: 'Cancel', type: 'button' })
    const yes = make('button', { textContent: confirm, className: 'main' })
    // The method `dialog` closes the box on submit. Cancel and Escape close it without a submit,
    // so the promise stays pending and the caller's next step never runs.
    const form = make(
      'form',
      { method: 'dialog', onsubmit: () => resolve(field?.value ?? '') },
      make('p', { textContent: question }),
      ...(field ? [field] : []),
      make('div', { className: 'row end' }, no, yes),
    )
    const box = make('dialog', {}, form)
    no.onclick = () => box.close()
    box.onclose = () => box.remove()
    document.body.append(box)
    box.showModal()
  })
}

const newFolder = make('button', {
  textContent: 'New folder',
  type: 'button',
  hidden: props.mode === 'files',
  onclick: async () => {
    const name = await ask(
      'Name of the new folder',
      'Make folder',
      make('input', { ariaLabel: 'Name', required: true }),
    )
    send({ type: 'make', path: inside(name) })
  },
})

fill(
  `form.all { display: contents; }
   .list { flex: 1; overflow: auto; padding: 6px; border: 1px solid var(--line); border-radius: 12px; background: var(--raised); }
   .entry {
     display: flex; align-items: center; gap: 10px; width: 100%; margin-bottom: 1px; padding: 5px 10px;
     border: 0; border-radius: 8px; background: none; font-weight: 400;
   }
   .entry[aria-pressed='true'] { background: var(--chosen); }
   .entry > :last-child { overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
   .icon { position: relative; flex: none; width: 12px; height: 15px; margin: 0 2px; border: 1.5px solid var(--quiet); border-radius: 2.5px; }
   .folder .icon { width: 16px; height: 11px; margin: 2px 0 0; border: 0; background: light-dark(#c6ac94, #a38c76); }
   .folder .icon::before { content: ''; position: absolute; top: -2px; left: 0; width: 7px; height: 4px; border-radius: 2px 2px 0 0; background: inherit; }
   .empty { padding: 40px; text-align: center; color: var(--quiet); }
   .reason { color: var(--alarm); }
   .reason:empty { display: none; }
   .end { justify-content: flex-end; }
   dialog { width: 380px; padding: 20px; border: 1px solid var(--line); border-radius: 16px; background: var(--raised); color: inherit; }
   dialog::backdrop { background: #0004; }
   dialog form { display: flex; flex-direction: column; gap: 14px; overflow-wrap: anywhere; }`,
  make(
    'form',
    {
      className: 'all',
      onsubmit: event => {
        event.preventDefault()
        send({ type: 'take', paths: paths(), replace: false })
      },
    },
    make('h1', { textContent: props.title }),
    make('div', { className: 'row' }, up, pathField),
    reason,
    list,
    make(
      'div',
      { className: 'row' },
      newFolder,
      make('span', { className: 'grow' }),
      make('button', { textContent: 'Cancel', type: 'button', onclick: () => send({ type: 'cancel' }) }),
      take,
    ),
  ),
)

pathField.oninput = refresh
addEventListener('keydown', moveFocus)
up.onclick = () => shown.parent !== null && enter(shown.parent)
onEscape(() => send({ type: 'cancel' }))

/** Called by the main process. */
function onReply(reply: FileDialogReply): void {
  switch (reply.type) {
    case 'listing':
      show(reply.listing)
      return
    case 'refused':
      reason.textContent = reply.reason
      return
    // On Cancel nothing is sent and the file dialog stays as it was. On confirming, the same path
    // goes back with `replace` set.
    case 'replace?':
      void ask(`“${nameIn(reply.path)}” is there already. Replace it?`, 'Replace').then(() =>
        send({ type: 'take', paths: [reply.path], replace: true }),
      )
  }
}
Object.assign(globalThis, { onReply })

if (!props.reopened) pathField.focus()
// With nothing shown yet there is no folder to name, so the path is empty.
enter('')
