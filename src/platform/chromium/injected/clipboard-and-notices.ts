/** Tells the number of a notification that was clicked. */
declare const tell: (clicked: string) => void

// A notification that nobody holds is forgotten, and its click with it.
const shown = new Set<Notification>()

Object.assign(globalThis, {
  copy: (text: string) => navigator.clipboard.writeText(text),

  notify({ id, title, body, silent }: { id: number; title: string; body: string; silent: boolean }) {
    const notification = new Notification(title, { body, silent })
    shown.add(notification)
    notification.onclick = () => {
      tell(String(id))
      notification.close()
    }
    notification.onclose = () => shown.delete(notification)
  },
})
