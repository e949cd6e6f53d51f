import { expect, test } from 'vitest'
import { startBrowser } from '../browser.fixture.ts'

test('a page that is still arriving is read once it is whole, and one that never ends is called truncated', async () => {
  const { agent, open, refs } = await startBrowser({
    '/': '<a href=/flights>Search</a><a href=/endless>Chat</a>',
    '/flights': (_, response) => {
      response.write('<button>900 EUR</button>')
      setTimeout(() => response.end('<button>90 EUR</button>'), 1000)
    },
    '/endless': (_, response) => void response.write('<p>Hello'),
  })
  for (const kind of ['read', 'snapshot'] as const) {
    await open('/')
    await agent({ kind: 'click', target: (await refs())('Search') })
    expect(JSON.stringify(await agent({ kind }))).toContain('90 EUR')
  }
  await open('/')
  await agent({ kind: 'click', target: (await refs())('Chat') })
  expect(await agent({ kind: 'read' })).toMatchObject({ text: 'Hello', truncated: true })
})
