import { escapeXml } from '../xml-text.ts'
import { SPREADSHEET_NAMESPACE, xmlPart } from './xml-part.ts'

/** A workbook keeps each text once; its cells name the text by its index. */
export class SharedStrings {
  readonly #indexes = new Map<string, number>()
  #references = 0

  intern(text: string): number {
    this.#references++
    const index = this.#indexes.get(text) ?? this.#indexes.size
    this.#indexes.set(text, index)
    return index
  }

  toXml(): string {
    return xmlPart(
      'sst',
      { xmlns: SPREADSHEET_NAMESPACE, count: this.#references, uniqueCount: this.#indexes.size },
      [...this.#indexes.keys()].map(text => `<si><t xml:space="preserve">${escapeXml(text)}</t></si>`),
    )
  }
}
