const VERSION = /^(\d+\.\d+\.\d+)(?:-([\w.-]+))?$/

export const isVersion = (text: string): boolean => VERSION.test(text)

/** Compares the numbers in two texts by their value, and all else by letter. */
const { compare } = new Intl.Collator('en', { numeric: true })

/** Whether one version comes after another: 1.10.0 after 1.9.0, and 1.0.0 after its own preview 1.0.0-canary.2. */
export function isNewer(version: string, than: string): boolean {
  const [, numbers = '', preview] = VERSION.exec(version) ?? []
  const [, otherNumbers = '', otherPreview] = VERSION.exec(than) ?? []
  const difference = compare(numbers, otherNumbers)
  if (difference !== 0) return difference > 0
  if (!preview || !otherPreview) return !preview && Boolean(otherPreview)
  return compare(preview, otherPreview) > 0
}
