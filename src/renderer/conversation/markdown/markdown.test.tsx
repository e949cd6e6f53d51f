/*
 * Checks what becomes of Markdown text, mostly by drawing it to static HTML and comparing an
 * address or the words that are left. The stream tests call the pipeline directly, because they
 * compare block trees, some of them by identity. Link targets, file paths and highlighting are
 * tested as plain functions at the end.
 */
import { renderToStaticMarkup } from 'react-dom/server'
import { describe, expect, test } from 'vitest'
import { partsToMarkdown } from '../message/message-content.ts'
import { highlightLines } from './elements/highlight.ts'
import { normalizeFilePath, resolveLinkTarget } from './elements/link-target.ts'
import { Markdown } from './markdown.tsx'
import { createMarkdownPipeline, type MarkdownMode } from './pipeline/markdown-pipeline.ts'
import { buildWidgetRegistry } from './widgets/widget-registry.ts'

/**
 * Static drawing runs no effects, so the highlighter is not loaded here and code comes out as
 * plain text.
 */
const drawn = (text: string, mode?: MarkdownMode) =>
  renderToStaticMarkup(<Markdown text={text} mode={mode} />)
/**
 * Each run of tags and white space becomes one space, so words of neighbouring elements stay
 * apart. Entities are left as they are, which is why expected words contain `&lt;` and `&quot;`.
 */
const wordsIn = (html: string) => html.replace(/(<[^>]*>|\s)+/g, ' ').trim()

describe('a text from anybody', () => {
  test.each([
    ['[a](javascript:alert(1))', undefined],
    ['<a href="java&#9;script:alert(1)">a</a>', undefined],
    ['<a href="&#x200b;javascript:alert(1)">a</a>', undefined],
    ['<a href="file:///etc/passwd">a</a>', undefined],
    ['[a](data:text/html,x)', undefined],
    ['[a](irc://x.example)', undefined],
    ['[a](file:///tmp/notes.md)', '/tmp/notes.md'],
    ['[a](src/a.ts:12)', './src/a.ts:12'],
    ['[a](orvo://files)', 'orvo://files'],
    ['[a](tel:1)', 'tel:1'],
    ['[a][x]\n\n[x]: https://x.example', 'https://x.example'],
    ['![a](data:image/png;base64,AAAA)', 'data:image/png;base64,AAAA'],
    ['![a](data:image/svg+xml;base64,AAAA)', undefined],
    ['![a](blob:https://x.example/1)', undefined],
    ['![a](app://app/index.html)', undefined],
    // Remote images wait for the person.
    ['![a](HTTPS://x.example/a.png)', undefined],
    ['![a](//x.example/a.png)', undefined],
    ['<img src="/\\x.example/a.png">', undefined],
    ['<img src="/&#10;/x.example/a.png">', undefined],
    ['<picture><source srcset="https://x.example/a.png"></picture>', undefined],
  ])('%s leads to %s', (text, address) => {
    // Takes the first address attribute in the page. `undefined` means that there is none at all:
    // the link lost its address, or the image was dropped or waits behind a button, whose `title`
    // this pattern does not match.
    expect(/ (?:href|src|srcSet)="([^"]*)"/.exec(drawn(text))?.[1]).toBe(address)
  })

  test('keeps no script, handler, style, frame or form', () => {
    const html = drawn(
      '<base href="/x"><script>evil()</script><p onclick="evil()" style="color:evil">a</p>' +
        '<iframe src="evil"></iframe><form action="evil"><svg onload="evil()"></svg></form>',
    )
    // The word `evil` stands in each part that has to go, so one pattern finds whatever is left of
    // them.
    expect(html).not.toMatch(/evil|<(base|script|iframe|form|svg)/)
    expect(wordsIn(html)).toBe('a')
  })

  test.each([
    ['- ', 50_000],
    ['<div>', 200],
  ])('is shown as its source when %j nests %i deep', (mark, depth) => {
    // The dot does not match a line break, so the marks and `deep` must be on one line inside the
    // `pre`, as they were written.
    expect(drawn(`${mark.repeat(depth)}deep`)).toMatch(/<pre.*deep/)
  })
})

describe('an answer shows what was written', () => {
  // In the table, the bar in the first code stays in its cell, as `c` fills the second column. In
  // the last row the bar parts two cells, so its backticks remain as text. The words `text Copy`
  // are the bar above a code block without a language.
  test.each([
    ['5~10 minutes, at most 20~30', '5~10 minutes, at most 20~30'],
    ['| a | b |\n|---|---|\n| `x | \\|` | c |\n| `d | e` |', 'a b x | | c `d e`'],
    [
      '`<ref name="a" />` and\n\n- ~~~\n  <ref>b</ref>',
      '&lt;ref name=&quot;a&quot; /&gt; and text Copy &lt;ref&gt;b&lt;/ref&gt;',
    ],
    [
      '- Press `\n- See <ref type="file" name="a.md" path="/a.md" kind="file"/>\n- or `',
      'Press ` See a.md or `',
    ],
    [
      '```md\n```js\na\n```\nb\n```\n\nSee <ref type="file" name="a.md" path="/a.md" kind="file"/> too',
      'md Copy ```js a text Copy b See a.md too',
    ],
  ])('%j', (text, words) => {
    expect(wordsIn(drawn(text))).toBe(words)
  })

  test.each([
    ['3. a\n7. b\n\n   12. c\n2. d', ['3', '7', '12', '2']],
    ['1. a\n1. b', []],
  ])('%j has the numbers %j', (text, numbers) => {
    // Only numbers that differ from plain counting need to be kept. Two items that are both
    // written `1.` get no `value`, so the browser counts them as 1 and 2.
    expect([...drawn(text).matchAll(/<li value="(\d+)"/g)].map(([, number]) => number)).toEqual(numbers)
  })
})

// Where a case has no second string, the text must come back exactly as it was sent.
test.each<[string, string?]>([
  ['File "a.py", in <module>\n    x = __init__(C:\\\\a)'],
  ['<div>\n  **a**\n</div>'],
  ['5*3 and 2*4, *.ts and **bold**', '5*3 and 2*4, *.ts and bold'],
  ['[10:42]: yes'],
  ['[^1]: yes'],
  ['<!DOCTYPE html>'],
  ['a <!-- b -->'],
  ['- __init__', '__init__'],
  ['> a <b>\n> c', 'a <b>\nc'],
  ['`<b>` **bold** &lt;', '<b> bold &lt;'],
  ['<developer-instructions>a</developer-instructions>', ''],
])('a person who sent %j reads that, or %j', (text, shown = text) => {
  // Tags go without leaving a space, unlike in `wordsIn`, so the indents and line breaks that were
  // typed can be compared.
  const words = drawn(text, 'typed').replace(/<[^>]*>/g, '')
  const marks: Record<string, string> = { '&lt;': '<', '&gt;': '>', '&quot;': '"', '&amp;': '&' }
  // Entities are decoded after the tags are gone, or a typed `<div>` would be removed as a tag.
  // One pass is enough: a typed `&lt;` is drawn as `&amp;lt;` and comes back as `&lt;`.
  expect(words.replace(/&\w+;/g, mark => marks[mark] ?? mark).trim()).toBe(shown)
})

describe('widgets', () => {
  // An empty result means that the whole tag is refused: for an unknown attribute, a missing
  // `message-id`, or a value such as `1e3`. A blank label is no such error, and the file name is
  // shown in its place.
  test.each([
    ['<widget-file path="a/b.XLSX" action="created" label=" "/> after', 'b.XLSX Spreadsheet New after'],
    ['<widget-file path="a.png" removed="3">**x**</widget-file>', 'a.png PNG file Lines changed +0 / -3'],
    ['<widget-file path=".env" label="Keys"/>', 'Keys Choose a local document'],
    ['<widget-file path="a" added="1e3"/>', ''],
    ['<widget-file path="a" title="one too many"/>', ''],
    ['<widget-interaction key="k" summary=" Chose B "/>', 'Chose B'],
    ['<user-interaction message-id="1" summary="Chose B"/>', 'Chose B'],
    ['<user-interaction summary="Chose B"/>', ''],
    ['<developer-instructions>a\n\n# b</developer-instructions>', ''],
    ['<ref type="file" name="a.md" path="/a.md" kind="file"/>', 'a.md'],
    ['<ref type="file" name="a.md" path="/a.md" kind="folder"/>', ''],
    ['<ref type="person" user-id="1" name="Ada" email="a@x.example"/>', 'Ada'],
  ])('%s reads %j', (text, words) => {
    expect(wordsIn(drawn(text))).toBe(words)
  })

  test('one that is still arriving is hidden, with all that follows it', () => {
    expect(wordsIn(drawn('a\n\n<widget-file path="b.md">text', 'streaming'))).toBe('a')
  })

  test('one in code is never drawn, however little of it has arrived', () => {
    // The backtick is left open, so each step is code that has not ended. The expected text is the
    // same piece drawn as a bare string, which React escapes: `<wid` must read `&lt;wid`.
    const written = '<widget-file path="b.md"/>'
    for (let length = 1; length <= written.length; length++) {
      const arrived = written.slice(0, length)
      expect(wordsIn(drawn(`\`${arrived}`, 'streaming'))).toBe(wordsIn(renderToStaticMarkup(arrived)))
    }
  })

  test('one without a definition says so', () => {
    // The name is allowed through `widgets`, but nothing is registered to draw it, so a notice
    // takes its place.
    const html = renderToStaticMarkup(<Markdown text="<widget-map/>" widgets={['widget-map']} />)
    expect(wordsIn(html)).toBe('This build cannot display a widget-map card.')
  })

  test('a tag that HTML does not have is text, as in the name of a type', () => {
    const html = drawn('Returns Promise<string> or Vec<T>.\n\n<module>\n\nAnd <b>this</b><br>')
    expect(wordsIn(html)).toBe('Returns Promise&lt;string&gt; or Vec&lt;T&gt;. &lt;module&gt; And this')
  })

  // Without a bound on its marks this takes minutes.
  test('emphasis still works in front of more marks than anybody writes', () => {
    const html = drawn(`**Bold** ${'*a_ '.repeat(25_000)}`)
    // The bold word comes first, so the start of a page made from over 100,000 characters is
    // enough to look at.
    expect(html.slice(0, 300)).toContain('data-markdown="strong">Bold<')
  })

  test("the label of the person's reference is plain text", () => {
    // The label holds a closing tag, backticks, a blank line and a link, each of which could end
    // the reference early or be drawn as markup if it were not escaped.
    const label = '`"></ref>`\n\n**x** <a href="y">'
    const html = drawn(partsToMarkdown([{ v: 1, type: 'ref', refType: 'skill', id: '1', label }]))
    expect(wordsIn(html)).toBe('`&quot;&gt;&lt;/ref&gt;` **x** &lt;a href=&quot;y&quot;&gt;')
  })
})

describe('a stream', () => {
  // Shared on purpose: a second pipeline with the same registry gets the trees that the first one
  // parsed, as the first test below shows.
  const registry = buildWidgetRegistry()

  test('parses only its last block, however many came before, and the finished answer none', () => {
    const text = Array.from({ length: 250 }, (_, index) => `Paragraph ${index}`).join('\n\n')
    const stream = createMarkdownPipeline({ registry, mode: 'streaming' })
    const before = stream.render(text)
    const after = stream.render(`${text} grows`)
    const finished = createMarkdownPipeline({ registry }).render(`${text} grows`)

    // Compared by identity, since a block that was parsed again would have an equal tree but a new
    // object.
    expect(after.filter(({ root, index }) => root !== before[index]?.root)).toEqual([after.at(-1)])
    expect(finished.filter(({ root, index }) => root !== after[index]?.root)).toEqual([])
    // The cache stops at 100 entries, although all 250 paragraphs but the last kept their trees in
    // the second render.
    expect(stream.cacheSize).toBe(100)
  })

  test('cut at any character, it ends as the whole text does', () => {
    const text = [
      '# A **bold [link](https://x.example)** and `co_de` <b>a < b</b>',
      '1. one\n   ```sh\n   echo $$\n\n   ```\n2. ![two](a.png)',
      '| a | b |\n|---|--:|\n| 1 | ~~2~~ |',
      '<widget-file path="a.md"/>\n\nשלום',
    ].join('\n\n')
    const stream = createMarkdownPipeline({ registry, mode: 'streaming' })
    for (let cut = 0; cut <= text.length; cut++) stream.render(text.slice(0, cut))
    // The new registry on the right shares nothing with the stream, so it gives the result of a
    // fresh parse. A tree left over from a half-arrived text would make the two sides differ.
    expect(createMarkdownPipeline({ registry }).render(text)).toEqual(
      createMarkdownPipeline({ registry: buildWidgetRegistry() }).render(text),
    )
  })

  // One Hebrew word in the shown text turns the block to `rtl`, even after an English one, but in
  // the address of a link it does not count.
  test.each([
    ['```\na', { isIncomplete: true }],
    ['```\na\n```', { isIncomplete: false }],
    ['a | b\n--- | :-:', { isIncomplete: true }],
    ['Hello שלום', { dir: 'rtl' }],
    ['[Hello](https://x.example/שלום)', { dir: 'ltr' }],
  ])('%j is a block with %o', (text, block) => {
    expect(createMarkdownPipeline({ mode: 'streaming' }).render(text)).toMatchObject([block])
  })
})

test.each([
  ['//x.example/a', { kind: 'url', url: 'https://x.example/a' }],
  ['orvo://conversation/1', { kind: 'app', path: '/conversation/1' }],
  ['file:///a%20b', { kind: 'file', path: '/a b' }],
  ['file:///%', { kind: 'other' }],
  ['C:\\a', { kind: 'file', path: 'C:\\a' }],
  ['mailto:a@x.example', { kind: 'other' }],
])('%s is the target %o', (href, target) => {
  expect(resolveLinkTarget(href)).toEqual(target)
})

test('a file is opened without its line, column and query', () => {
  // The query has to be cut first, because `:12:3` is only recognised at the end of the path.
  expect(normalizeFilePath('./a.ts:12:3?raw')).toBe('./a.ts')
})

test('highlighting keeps a token that spans lines, and gives up on the unknown and the huge', () => {
  const comment = (text: string) => [{ text, className: 'hljs-comment' }]
  // The comment is one token over three lines. Each part repeats its class, and the empty line in
  // the middle has no tokens but keeps its place, so that indexes still match the lines.
  expect(highlightLines('js', '/* a\n\nb */')).toEqual([comment('/* a'), [], comment('b */')])
  expect(highlightLines('klingon', 'a')).toBeUndefined()
  // One character more than the limit of 60,000.
  expect(highlightLines('js', ' '.repeat(60_001))).toBeUndefined()
})
