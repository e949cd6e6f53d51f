// What conversation.bench.ts runs inside the page. Each function is sent there alone, so none may use another.

/**
 * Opens the task and answers the milliseconds until the frame that shows `lastWords` has been painted.
 * With `plain` it is the least that could show it: one element of plain text for each message, and a text field.
 */
export async function openTask({ conversationId, lastWords, plain }) {
  const started = performance.now()
  if (plain) showAsPlainText()
  else location.hash = `/conversation/${conversationId}`
  const shows = () =>
    [...document.querySelectorAll('[data-message-id]')].at(-1)?.textContent.includes(lastWords)
  do await new Promise(requestAnimationFrame)
  while (!shows())
  await new Promise(resolve => setTimeout(resolve))
  return performance.now() - started

  function showAsPlainText() {
    const sheet = document.body.appendChild(document.createElement('div'))
    sheet.style =
      'position: fixed; inset: 0 0 0 250px; z-index: 99; display: grid; grid-template-rows: 1fr auto; background: white'
    const list = sheet.appendChild(document.createElement('div'))
    list.style = 'overflow: auto; white-space: pre-wrap; padding: 0 100px'
    sheet.append(document.createElement('textarea'))

    const messages = new Map()
    const unshown = new Map()
    let isFrameRequested = false
    function draw() {
      isFrameRequested = false
      for (const [id, text] of unshown) messages.get(id)?.append(text)
      unshown.clear()
      list.scrollTop = list.scrollHeight
    }
    function add({ id, type, text, parts }) {
      if (type !== 'userMessage' && type !== 'agentMessage') return
      const message = list.appendChild(document.createElement('div'))
      message.dataset.messageId = id
      message.textContent = text ?? parts[0].text
      messages.set(id, message)
    }

    api.procedures.onMessage(({ id, kind, data }) => {
      if (id !== -1 || kind !== 'data') return
      const event = data.json
      if (event.kind === 'snapshot') event.items.forEach(add)
      if (event.kind === 'itemStarted') add(event.item)
      if (event.kind === 'agentMessageDelta')
        unshown.set(event.itemId, (unshown.get(event.itemId) ?? '') + event.text)
      if (!isFrameRequested) requestAnimationFrame(draw)
      isFrameRequested = true
    })
    // Ids below 0 are free: the interface counts its own requests from 1.
    const input = { json: { conversationId } }
    api.procedures.send({ kind: 'op', id: -1, type: 'subscription', path: 'conversations.messages', input })
  }
}

/** From now on notes, for each key, the milliseconds until the frame after it has been painted. */
export function watchKeys() {
  globalThis.keyTimes = []
  addEventListener('keydown', ({ timeStamp }) =>
    requestAnimationFrame(() => setTimeout(() => keyTimes.push(performance.now() - timeStamp))),
  )
}

export const takeKeyTimes = () => keyTimes.splice(0)

/** Counts frames and long tasks until the finished answer, which ends in `lastWords`, has been painted. */
export async function watchStream({ lastWords, plain }) {
  let longTaskMs = 0
  const longTasks = new PerformanceObserver(list => {
    for (const { duration } of list.getEntries()) longTaskMs += duration
  })
  longTasks.observe({ type: 'longtask' })

  function hasEnded() {
    const message = [...document.querySelectorAll('[data-message-id]')].at(-1)
    if (plain) return message.lastChild?.textContent.endsWith(lastWords)
    const lastBlock = message.dataset.role === 'agent' && message.querySelector('[data-block]:last-child')
    return lastBlock && !lastBlock.dataset.streamTail && lastBlock.textContent.endsWith(lastWords)
  }

  const started = performance.now()
  let frames = 0
  for (; !hasEnded(); frames++) await new Promise(requestAnimationFrame)
  await new Promise(resolve => setTimeout(resolve))
  const ms = performance.now() - started
  for (const { duration } of longTasks.takeRecords()) longTaskMs += duration
  longTasks.disconnect()
  return { ms, frames, longTaskMs }
}
