import { inflateRawSync } from 'node:zlib'
import { METHOD, SEE_ZIP64, SIGNATURE, ZIP64_EXTRA_ID } from './zip-format.ts'

export interface ZipEntry {
  name: string
  /** As the archive declares it. `read` never gives more, so a caller can bound its work before it inflates. */
  size: number
  read(): Buffer
}

const END_BYTES = 22
const ZIP64_LOCATOR_BYTES = 20
const CENTRAL_HEADER_BYTES = 46
const LOCAL_HEADER_BYTES = 30

/**
 * Lists the entries of an archive that may be hostile, in their order, and inflates none of them. This and `read` throw
 * when the archive is damaged or lies; the message is not meant for a person.
 */
export function readZip(bytes: Uint8Array): ZipEntry[] {
  const zip = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const { count, start } = centralDirectory(zip)
  const entries: ZipEntry[] = []
  let packedBytes = 0
  for (let at = start; entries.length < count; ) {
    expectSignature(zip, at, SIGNATURE.centralHeader)
    const nameEnd = at + CENTRAL_HEADER_BYTES + zip.readUInt16LE(at + 28)
    const extraEnd = nameEnd + zip.readUInt16LE(at + 30)
    const widen = zip64Values(zip.subarray(nameEnd, extraEnd))
    const size = widen(zip.readUInt32LE(at + 24))
    const packedSize = widen(zip.readUInt32LE(at + 20))
    const offset = widen(zip.readUInt32LE(at + 42))
    const method = zip.readUInt16LE(at + 10)
    // Entries that share one long stream would each cost its whole time, however little comes out of it.
    packedBytes += packedSize
    if (packedBytes > zip.length) throw new Error('zip: entries overlap')
    entries.push({
      name: zip.toString('utf8', at + CENTRAL_HEADER_BYTES, nameEnd),
      size,
      read: () => unpack(packedData(zip, offset, packedSize), method, size),
    })
    at = extraEnd + zip.readUInt16LE(at + 32)
  }
  return entries
}

function centralDirectory(zip: Buffer): { count: number; start: number } {
  const end = zip.lastIndexOf('PK\x05\x06', -END_BYTES, 'latin1')
  if (end < 0) throw new Error('zip: no central directory')
  const locator = end - ZIP64_LOCATOR_BYTES
  if (locator < 0 || zip.readUInt32LE(locator) !== SIGNATURE.zip64Locator) {
    return { count: zip.readUInt16LE(end + 10), start: zip.readUInt32LE(end + 16) }
  }
  const zip64End = readUInt64(zip, locator + 8)
  expectSignature(zip, zip64End, SIGNATURE.zip64End)
  return { count: readUInt64(zip, zip64End + 32), start: readUInt64(zip, zip64End + 48) }
}

/** The ZIP64 extra field holds only the values that did not fit, so ask in its order: size, packed size, offset. */
function zip64Values(extra: Buffer): (value: number) => number {
  let field = 0
  let taken = 0
  return value => {
    if (value !== SEE_ZIP64) return value
    while (extra.readUInt16LE(field) !== ZIP64_EXTRA_ID) field += 4 + extra.readUInt16LE(field + 2)
    return readUInt64(extra, field + 4 + 8 * taken++)
  }
}

function packedData(zip: Buffer, offset: number, packedSize: number): Buffer {
  expectSignature(zip, offset, SIGNATURE.localHeader)
  const start = offset + LOCAL_HEADER_BYTES + zip.readUInt16LE(offset + 26) + zip.readUInt16LE(offset + 28)
  if (start + packedSize > zip.length) throw new Error('zip: an entry is cut short')
  return zip.subarray(start, start + packedSize)
}

function unpack(packed: Buffer, method: number, size: number): Buffer {
  if (method !== METHOD.stored && method !== METHOD.deflated) throw new Error('zip: unknown compression')
  // zlib takes no limit of 0.
  const data = method === METHOD.stored ? packed : inflateRawSync(packed, { maxOutputLength: size || 1 })
  if (data.length > size) throw new Error('zip: an entry is larger than declared')
  return data
}

function expectSignature(zip: Buffer, at: number, signature: number): void {
  if (zip.readUInt32LE(at) !== signature) throw new Error('zip: a header is missing')
}

const readUInt64 = (bytes: Buffer, at: number): number => Number(bytes.readBigUInt64LE(at))
