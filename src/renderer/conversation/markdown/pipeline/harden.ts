import type { Element, Parents } from 'hast'
import { safeUrl } from './safe-urls.ts'

const URL_ATTRIBUTES: Record<string, string[]> = {
  a: ['href'],
  area: ['href'],
  img: ['src', 'longDesc'],
  video: ['src', 'poster'],
  audio: ['src'],
  source: ['src'],
  track: ['src'],
  blockquote: ['cite'],
  q: ['cite'],
  del: ['cite'],
  ins: ['cite'],
  form: ['action'],
  button: ['formAction'],
  input: ['formAction', 'src'],
}
const BANNED_ATTRIBUTES = ['srcSet', 'srcset', 'imageSrcSet', 'imagesrcset', 'style', 'formTarget', 'ping']

/** React and the web engine both recurse over a tree, and a deep enough one takes the page down. */
const MAX_DEPTH = 100

/** A second line of defence behind the sanitiser's allow-list. Throws on a tree that is too deep to draw. */
export function hardenTree(parent: Parents, base: string, depth = 0): void {
  if (depth > MAX_DEPTH) throw new RangeError('The text is nested too deeply.')
  parent.children = parent.children.filter(child => child.type !== 'element' || child.tagName !== 'base')
  for (const child of parent.children) {
    if (child.type !== 'element') continue
    hardenElement(child, base)
    hardenTree(child, base, depth + 1)
  }
}

function hardenElement({ tagName, properties }: Element, base: string): void {
  for (const name of Object.keys(properties)) {
    if (/^on[a-z]/i.test(name) || BANNED_ATTRIBUTES.includes(name)) delete properties[name]
  }
  for (const name of URL_ATTRIBUTES[tagName] ?? []) {
    const written = properties[name]
    const url = typeof written === 'string' && safeUrl(written, base, tagName === 'img' && name === 'src')
    if (url) properties[name] = url
    else delete properties[name]
  }
  if (tagName === 'a') {
    properties.rel = ['noopener', 'noreferrer']
    if (properties.target !== '_blank') delete properties.target
  }
  if (tagName === 'form') {
    delete properties.action
    delete properties.method
  }
}
