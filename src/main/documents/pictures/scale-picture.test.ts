/*
 * Runs `pictureScaler` in a real web engine, which also makes the source photos. They go in as
 * PNG, WebP and JPEG, and the size and format of what comes back are read from its bytes.
 */
import { imageSize } from 'image-size'
import { expect, test } from 'vitest'
import { startWeb } from '../../../platform/chromium/web.fixture.ts'
import { pictureScaler } from './scale-picture.ts'

/** Draws noise, of which a file is as large as one of a good camera. */
const photograph = (type: string) => `(async () => {
  const canvas = new OffscreenCanvas(2000, 1500)
  const context = canvas.getContext('2d')
  const noise = context.createImageData(2000, 1500)
  for (let at = 0; at < noise.data.length; at++) noise.data[at] = at % 4 === 3 ? 255 : Math.random() * 256
  context.putImageData(noise, 0, 0)
  const bytes = new Uint8Array(await (await canvas.convertToBlob({ type: '${type}' })).arrayBuffer())
  return btoa(Array.from(bytes, byte => String.fromCharCode(byte)).join(''))
})()`

/** Notes in a JPEG file that the camera was held upright: its first rows are the right edge. */
function heldUpright(jpeg: Buffer): Buffer {
  const orientation = '011200030000000100060000'
  const exif = Buffer.from(`4578696600004d4d002a000000080001${orientation}00000000`, 'hex')
  // The length of a JPEG segment includes its own two bytes. Its high byte is fixed at 0, so the
  // data must stay below 254 bytes.
  const head = Buffer.from([0xff, 0xe1, 0, exif.length + 2])
  // The segment has to follow the two bytes that open the file.
  return Buffer.concat([jpeg.subarray(0, 2), head, exif, jpeg.subarray(2)])
}

test('a photo becomes a small one, upright, whatever its format', async () => {
  const { profiles } = startWeb()
  const { page } = await (await profiles.open('persist:camera')).newView()
  const take = async (type: string) => Buffer.from(String(await page.run(photograph(type))), 'base64')
  const scale = pictureScaler(profiles)

  const photos = [await take('image/png'), await take('image/webp'), heldUpright(await take('image/jpeg'))]
  const sizes = photos.map(async photo => imageSize(await scale(photo, 1600)))
  // The longer side shrinks from 2000 to 1600, a factor of 0.8, so 1500 becomes 1200. The photo
  // held upright swaps the two.
  const lying = { width: 1600, height: 1200, type: 'webp' }
  expect(await Promise.all(sizes)).toMatchObject([lying, lying, { ...lying, width: 1200, height: 1600 }])
  expect((await scale(photos[0] as Buffer, 1600)).length).toBeLessThan(3_000_000)
  await expect(scale(Buffer.from('no picture'), 1600)).rejects.toThrow()
})
