const longestSide = 1600
const mostBytes = 1.2 * 1024 * 1024

/** An image as large as it has to be to be read. Drawings stay drawings; photographs become JPEG. */
export async function compressImage(file: File): Promise<{ image: Blob; width: number; height: number }> {
  const bitmap = await createImageBitmap(file)
  const type = file.type === 'image/png' ? 'image/png' : 'image/jpeg'
  try {
    let scale = Math.min(1, longestSide / Math.max(bitmap.width, bitmap.height))
    let quality = 0.75
    for (;;) {
      const width = Math.max(1, Math.round(bitmap.width * scale))
      const height = Math.max(1, Math.round(bitmap.height * scale))
      const canvas = new OffscreenCanvas(width, height)
      const context = canvas.getContext('2d')!
      if (type === 'image/jpeg') {
        context.fillStyle = 'white'
        context.fillRect(0, 0, width, height)
      }
      context.drawImage(bitmap, 0, 0, width, height)
      const image = await canvas.convertToBlob({ type, quality })
      if (image.size <= mostBytes || Math.max(width, height) < 200) return { image, width, height }
      // PNG knows no quality: it can only shrink.
      if (type === 'image/jpeg' && quality > 0.5) quality -= 0.15
      else scale *= 0.8
    }
  } finally {
    bitmap.close()
  }
}
