export const now = (): number => Date.now()

/** A time-ordered identifier: 48 bits of milliseconds, then the version, the variant and 74 random bits. */
export function uuidv7(time: number = now()): string {
  const bytes = crypto.getRandomValues(new Uint8Array(16))
  const view = new DataView(bytes.buffer)
  view.setUint16(0, Math.floor(time / 2 ** 32))
  view.setUint32(2, time % 2 ** 32)
  view.setUint8(6, 0x70 | (view.getUint8(6) & 0x0f))
  view.setUint8(8, 0x80 | (view.getUint8(8) & 0x3f))
  const hex = Array.from(bytes, byte => byte.toString(16).padStart(2, '0')).join('')
  return `${hex.slice(0, 8)}-${hex.slice(8, 12)}-${hex.slice(12, 16)}-${hex.slice(16, 20)}-${hex.slice(20)}`
}

/** The person, the agent and the task manager exist once on every machine, under fixed identities. */
export const LOCAL_USER_ID = 'org:local:user'
export const LOCAL_AGENT_ID = '00000000-0000-4000-8000-000000000001'
export const MANAGER_CONVERSATION_ID = '00000000-0000-4000-8000-000000000002'
