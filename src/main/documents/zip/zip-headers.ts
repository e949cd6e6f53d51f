/** The records that frame the entries of a ZIP archive. ZIP64 is used only where a value does not fit without it. */

import { SEE_ZIP64, SIGNATURE, ZIP64_EXTRA_ID } from './zip-format.ts'

export interface WrittenEntry {
  name: Buffer
  method: number
  modified: Date
  crc: number
  size: number
  packedSize: number
  /** Of its local header. */
  offset: number
}

const VERSION = { plain: 20, zip64: 45 }
const MADE_ON_UNIX = 3 << 8
const UTF8_NAME = 1 << 11
const OWNER_ONLY_FILE = 0o100600 * 2 ** 16
/** An extra field that every reader skips. */
const PADDING_EXTRA_ID = 0xd935
const MAX_PLAIN_COUNT = 0xffff

/** Always as long, so that it can be written ahead of the data and again once the sizes are known. */
export function localHeader(entry: WrittenEntry): Buffer {
  const large = Math.max(entry.size, entry.packedSize) >= SEE_ZIP64
  const extra = large
    ? extraField(ZIP64_EXTRA_ID, entry.size, entry.packedSize)
    : extraField(PADDING_EXTRA_ID, 0, 0)
  const header = fields([4, SIGNATURE.localHeader], ...description(entry, large), [2, extra.length])
  return Buffer.concat([header, entry.name, extra])
}

export function centralHeader(entry: WrittenEntry): Buffer {
  const { size, packedSize, offset } = entry
  const large = Math.max(size, packedSize, offset) >= SEE_ZIP64
  const extra = large ? extraField(ZIP64_EXTRA_ID, size, packedSize, offset) : Buffer.alloc(0)
  const header = fields(
    [4, SIGNATURE.centralHeader],
    [2, MADE_ON_UNIX | VERSION.zip64],
    ...description(entry, large),
    [2, extra.length],
    [6, 0], // No comment, the first disk, no internal attributes.
    [4, OWNER_ONLY_FILE],
    [4, large ? SEE_ZIP64 : offset],
  )
  return Buffer.concat([header, entry.name, extra])
}

/** What follows a central directory of `count` entries that lies from `start` to `end`. */
export function endRecords(count: number, start: number, end: number): Buffer {
  const plainCount = Math.min(count, MAX_PLAIN_COUNT)
  const plain = fields(
    [4, SIGNATURE.end],
    [4, 0], // The first disk, twice.
    [2, plainCount],
    [2, plainCount],
    [4, Math.min(end - start, SEE_ZIP64)],
    [4, Math.min(start, SEE_ZIP64)],
    [2, 0], // No comment.
  )
  if (count < MAX_PLAIN_COUNT && end < SEE_ZIP64) return plain
  const zip64End = fields(
    [4, SIGNATURE.zip64End],
    [8, 44], // The length of what follows.
    [2, MADE_ON_UNIX | VERSION.zip64],
    [2, VERSION.zip64],
    [8, 0], // The first disk, twice.
    [8, count],
    [8, count],
    [8, end - start],
    [8, start],
  )
  const locator = fields([4, SIGNATURE.zip64Locator], [4, 0], [8, end], [4, 1])
  return Buffer.concat([zip64End, locator, plain])
}

type Field = [bytes: number, value: number]

/** The fields that the local and the central header have in common. */
const description = (
  { name, method, modified, crc, size, packedSize }: WrittenEntry,
  large: boolean,
): Field[] => [
  [2, large ? VERSION.zip64 : VERSION.plain],
  [2, UTF8_NAME],
  [2, method],
  [2, (modified.getHours() << 11) | (modified.getMinutes() << 5) | (modified.getSeconds() >> 1)],
  [
    2,
    (((modified.getFullYear() - 1980) & 0x7f) << 9) | ((modified.getMonth() + 1) << 5) | modified.getDate(),
  ],
  [4, crc],
  [4, large ? SEE_ZIP64 : packedSize],
  [4, large ? SEE_ZIP64 : size],
  [2, name.length],
]

const extraField = (id: number, ...values: number[]): Buffer =>
  fields([2, id], [2, 8 * values.length], ...values.map((value): Field => [8, value]))

function fields(...list: Field[]): Buffer {
  const record = Buffer.allocUnsafe(list.reduce((sum, [bytes]) => sum + bytes, 0)).fill(0)
  let at = 0
  for (const [bytes, value] of list) {
    // Node writes six bytes at most, which is enough for 256 TiB.
    record.writeUIntLE(value, at, Math.min(bytes, 6))
    at += bytes
  }
  return record
}
