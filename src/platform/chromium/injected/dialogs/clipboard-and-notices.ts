/** Reports the id of a notification that was clicked. */
declare const postToHost: (clicked: string) => void

// Without a reference a notification is garbage-collected, and its click handler with it.
const shown = new Map<number, Notification>()

interface Notice {
  id: number
  /** The id of an older one that is to go. */
  withdrawn: number
  title: string
  body: string
  silent: boolean
}

Object.assign(globalThis, {
  copy: (text: string) => navigator.clipboard.writeText(text),

  notify({ id, withdrawn, title, body, silent }: Notice) {
    shown.get(withdrawn)?.close()
    shown.delete(withdrawn)
    const notification = new Notification(title, { body, silent })
    shown.set(id, notification)
    notification.onclick = () => {
      postToHost(String(id))
      notification.close()
    }
    notification.onclose = () => shown.delete(id)
  },
})
