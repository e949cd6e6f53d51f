import type { Updates } from '../contract.ts'
import { fault } from '../fault.ts'

/** No build can update itself yet: whoever asks for the client learns so at once. */
export function updates(): Updates {
  return {
    async client() {
      throw fault('NOT_HERE', 'This build cannot update itself.')
    },
  }
}
