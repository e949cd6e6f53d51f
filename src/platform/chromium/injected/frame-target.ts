/** Whether the `target` of a link, a form or `window.open` names a frame of this page, and so opens no window. */
export function namesExistingFrame(target: string): boolean {
  if (['_self', '_top', '_parent'].includes(target.toLowerCase())) return true
  return target !== '' && hasFrameNamed(window.top ?? window, target)
}

function hasFrameNamed(frame: Window, name: string): boolean {
  try {
    // A window has its child frames as members, and shows these even to another origin.
    const child: unknown = Reflect.get(frame, name)
    for (let index = 0; index < frame.length; index++) if (frame[index] === child) return true
    if (frame.name === name) return true
  } catch {
    // Another origin's window throws for every other member.
  }
  return Array.from({ length: frame.length }, (_, index) => frame[index]).some(
    child => child && hasFrameNamed(child, name),
  )
}
