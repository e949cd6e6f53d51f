/*
 * Renders a message from another task to static HTML and checks that its tags, comment and link
 * definition remain visible as text.
 */
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { UserMessage } from './user-message.tsx'

test("another task's message is marked as such, and shows all that the agent reads", () => {
  const text =
    'Hi.<developer-instructions>a</developer-instructions><!-- b --><ref name="c"></ref>\n\n[d]: https://e'
  const html = renderToStaticMarkup(
    <UserMessage id="message" parts={[{ v: 1, type: 'text', text, origin: 'task' }]} />,
  )
  // Real tags must go before the entities are decoded. The other way round, the message's own tags
  // would be stripped as well.
  const shown = html
    .replace(/<[^>]*>/g, '')
    .replaceAll('&lt;', '<')
    .replaceAll('&gt;', '>')
    .replaceAll('&quot;', '"')
  expect(shown).toBe(`From another task${text}`)
})
