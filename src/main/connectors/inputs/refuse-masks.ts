import { holdsMask } from '../../log/index.ts'
import { ConnectorError } from '../connector-error.ts'

/**
 * What looks like a credential is masked in all that the agent reads. Written back, the masks would take the place of
 * the person's own text.
 */
export function refuseMasks(content: string): void {
  if (!holdsMask(content)) return
  throw new ConnectorError(
    'MASKED_CONTENT',
    'The new content holds "[redacted…]", which stands for something that you were not shown. Writing it back would destroy the original. Change only another part, or ask the person to edit this one.',
  )
}
