/*
 * Checks two pure helpers of the message view: which citations are left over once a text has
 * linked some itself, and where the selection toolbar is placed for a given anchor.
 */
import { expect, test } from 'vitest'
import { unlinkedCitations } from './citations.ts'
import { placeToolbar } from './selection-anchor.ts'

test('a source that the text links is not repeated, however its address ends', () => {
  const citations = ['a', 'b/', 'c#top', 'D', 'e'].map(path => ({
    title: path,
    url: `https://x.example/${path}`,
  }))
  const text =
    'See https://x.example/a/. [b](https://x.example/b#end), <https://x.example/c> https://x.example/d'
  expect(unlinkedCitations(text, citations).map(({ title }) => title)).toEqual(['D', 'e'])
})

test.each([
  ['above the selection', {}, { left: 300, top: 152 }],
  ['below it at the top of the window', { top: 40, bottom: 60 }, { top: 68 }],
  ['inside the window when all is selected', { top: -500, bottom: 2000 }, { top: 552 }],
  ['inside its message', { centre: 690 }, { left: 492 }],
  ['in the middle of a narrow message', { messageRight: 200 }, { left: 50, maxWidth: 84 }],
])('the selection toolbar stands %s', (_, given, place) => {
  const anchor = {
    quote: '',
    centre: 400,
    top: 200,
    bottom: 220,
    messageLeft: 100,
    messageRight: 700,
    ...given,
  }
  // The message spans 108 to 692 after the 8 pixel insets, so a toolbar 200 wide can be centred
  // from 208 to 592. A centre of 690 is held at 592, which gives left 492.
  expect(placeToolbar(anchor, { width: 200, height: 40 }, { width: 880, height: 600 })).toMatchObject(place)
})
