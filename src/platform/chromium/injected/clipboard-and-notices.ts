/** Reports the id of a notification that was clicked. */
declare const postToHost: (clicked: string) => void

// Without a reference a notification is garbage-collected, and its click handler with it.
const shown = new Set<Notification>()

Object.assign(globalThis, {
  copy: (text: string) => navigator.clipboard.writeText(text),

  notify({ id, title, body, silent }: { id: number; title: string; body: string; silent: boolean }) {
    const notification = new Notification(title, { body, silent })
    shown.add(notification)
    notification.onclick = () => {
      postToHost(String(id))
      notification.close()
    }
    notification.onclose = () => shown.delete(notification)
  },
})
