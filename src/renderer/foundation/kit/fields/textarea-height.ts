/**
 * How high a text area must be for its text. The text is laid out in a hidden clone that copies every style
 * which decides where lines break, so the field itself never has to shrink to be measured.
 */

const SIZING_STYLE = [
  'letter-spacing',
  'line-height',
  'font-family',
  'font-weight',
  'font-size',
  'font-style',
  'tab-size',
  'text-rendering',
  'text-transform',
  'width',
  'text-indent',
  'padding-top',
  'padding-right',
  'padding-bottom',
  'padding-left',
  'border-top-width',
  'border-right-width',
  'border-bottom-width',
  'border-left-width',
  'box-sizing',
  'word-break',
  'white-space',
]

const HIDDEN_TEXTAREA_STYLE =
  'height:0;min-height:0;max-height:none;visibility:hidden;overflow:hidden;position:absolute;top:0;right:0;' +
  'z-index:-1000;transform:translateZ(0);pointer-events:none'

export interface SizingData {
  sizingStyle: string
  width: number
  /** Top and bottom together, as for the border. */
  paddingSize: number
  borderSize: number
  borderBox: boolean
}

/** Undefined while the element is not in the document. */
export function getSizingData(element: HTMLElement): SizingData | undefined {
  const style = getComputedStyle(element)
  if (!style.boxSizing) return undefined
  const sum = (top: string, bottom: string) => Number.parseFloat(top) + Number.parseFloat(bottom) || 0
  return {
    sizingStyle: SIZING_STYLE.map(name => `${name}:${style.getPropertyValue(name)}`).join(';'),
    width: Number.parseFloat(style.width),
    paddingSize: sum(style.paddingTop, style.paddingBottom),
    borderSize: sum(style.borderTopWidth, style.borderBottomWidth),
    borderBox: style.boxSizing === 'border-box',
  }
}

export function calculateNodeHeight(
  { sizingStyle, width, paddingSize, borderSize, borderBox }: SizingData,
  text: string,
  minRows: number,
  maxRows: number,
): [height: number, rowHeight: number] {
  const clone = measuringClone()
  clone.style.cssText = `${sizingStyle};${HIDDEN_TEXTAREA_STYLE}`
  const contentHeight = (value: string) => {
    clone.value = value
    return clone.scrollHeight - paddingSize
  }
  // Laying out a long text takes far longer than all else that a key causes. No character is narrower than a pixel, so
  // this many fill the highest field.
  const textHeight = contentHeight(text.slice(0, maxRows * width))
  const rowHeight = contentHeight('x')
  const atLeast = Math.max(textHeight, rowHeight * Math.max(minRows, 1))
  const height = Number.isFinite(maxRows) ? Math.min(atLeast, rowHeight * maxRows) : atLeast
  return [borderBox ? height + paddingSize + borderSize : height, rowHeight]
}

let sharedClone: HTMLTextAreaElement | undefined

function measuringClone(): HTMLTextAreaElement {
  sharedClone ??= Object.assign(document.createElement('textarea'), {
    tabIndex: -1,
    ariaHidden: 'true',
    rows: 1,
  })
  if (!sharedClone.isConnected) document.body.append(sharedClone)
  return sharedClone
}
