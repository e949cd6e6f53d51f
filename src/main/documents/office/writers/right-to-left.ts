/** Decided by the first letter, as browsers do: Arabic and Hebrew put a sentence's full stop on its left. */
export const isRightToLeft = (text: string): boolean =>
  /^\P{L}*[\p{Script=Arabic}\p{Script=Hebrew}]/u.test(text)
