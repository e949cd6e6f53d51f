/*
 * Writes real archives to disk with `ZipWriter` and checks them as raw bytes, with fflate and with
 * `readZip`.
 */
import { open, readFile } from 'node:fs/promises'
import { crc32 } from 'node:zlib'
import { unzipSync } from 'fflate'
import { expect, test } from 'vitest'
import { scratchFolder } from '../scratch-folder.fixture.ts'
import { readZip } from './zip-reader.ts'
import { ZipWriter } from './zip-writer.ts'

async function written(fill: (zip: ZipWriter) => Promise<void>): Promise<Buffer> {
  const path = scratchFolder().write('a.zip')
  const file = await open(path, 'w')
  const zip = new ZipWriter(file, new Date())
  await fill(zip)
  await zip.finish()
  await file.close()
  return readFile(path)
}

test('a header that is already on disk gets the checksum and sizes of its entry', async () => {
  const piece = Buffer.alloc(700_000, 'abc')
  // The second piece takes the total past the writer's buffer of 1,048,576 bytes, which flushes
  // the header before its sizes are known.
  const zip = await written(zip => zip.add('a', [piece, Buffer.alloc(0), piece], false))
  const whole = Buffer.concat([piece, piece])
  // Stored data is not packed, so both sizes are 1,400,000.
  expect([14, 18, 22].map(at => zip.readUInt32LE(at))).toEqual([crc32(whole), whole.length, whole.length])
})

test('an archive may have more entries than the classic format counts', async () => {
  const zip = await written(async zip => {
    // 66,000 is above 65,535, the most a 16-bit count holds, so the ZIP64 end records are needed.
    for (let n = 0; n < 66_000; n++) await zip.add(String(n), [], false)
    await zip.add('last', [Buffer.from('end')], true)
  })
  expect(Object.keys(unzipSync(zip))).toHaveLength(66_001)
  expect(readZip(zip).at(-1)?.read().toString()).toBe('end')
})
