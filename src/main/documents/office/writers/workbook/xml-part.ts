import { escapeXml } from '../xml-text.ts'

export const SPREADSHEET_NAMESPACE = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main'

type Attributes = Record<string, string | number | undefined>

/** Attributes are escaped here, and left out when undefined. `content` is XML already. */
export function element(name: string, attributes: Attributes = {}, content: string | string[] = ''): string {
  let tag = `<${name}`
  for (const [key, value] of Object.entries(attributes)) {
    if (value !== undefined) tag += ` ${key}="${escapeXml(String(value))}"`
  }
  const inner = typeof content === 'string' ? content : content.join('')
  return inner ? `${tag}>${inner}</${name}>` : `${tag}/>`
}

/** A whole file of the package, with this as its root element. */
export const xmlPart = (name: string, attributes: Attributes, content: string[]): string =>
  `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n${element(name, attributes, content)}`
