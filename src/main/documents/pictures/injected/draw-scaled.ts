// These come from the wrapper in `scale-picture.ts`.
declare const base64: string
declare const longestSide: number
declare const respond: (answer: Promise<string>) => void

respond(drawScaled())

/** Draws the picture upright, as its camera has noted, and returns it as the base64 text of a WebP file. */
async function drawScaled(): Promise<string> {
  const file = await fetch(`data:;base64,${base64}`)
  const picture = await createImageBitmap(await file.blob())
  const scale = Math.min(1, longestSide / Math.max(picture.width, picture.height))
  const width = Math.max(1, Math.round(picture.width * scale))
  const height = Math.max(1, Math.round(picture.height * scale))
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d')
  if (!context) throw new Error('Nothing can be drawn.')
  context.imageSmoothingQuality = 'high'
  context.drawImage(picture, 0, 0, width, height)
  const reader = new FileReader()
  const read = new Promise(resolve => reader.addEventListener('load', resolve))
  reader.readAsDataURL(await canvas.convertToBlob({ type: 'image/webp', quality: 0.9 }))
  await read
  return String(reader.result).replace(/^.*,/, '')
}
