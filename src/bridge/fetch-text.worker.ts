export interface TextRequest {
  urls: string[]
  secret: string
}

/** One sign that Latin-1 lacks doubles the memory of its whole piece: in small ones that is little. */
const pieceBytes = 65_536
/** Until a line that broke is tried again. */
const pauseMs = 1000

// Answers each text in pieces, then true; false when one can't be had.
addEventListener('message', async ({ data: { urls, secret } }: MessageEvent<TextRequest>) => {
  try {
    for (const url of urls) {
      const bytes = await bytesOf(url, secret)
      if (!bytes) return postMessage(false)
      // Decodes many times faster than the response's own text().
      const decoder = new TextDecoder('utf-8', { ignoreBOM: true })
      for (let at = 0; at < bytes.length; at += pieceBytes) {
        const stream = at + pieceBytes < bytes.length
        postMessage(decoder.decode(bytes.subarray(at, at + pieceBytes), { stream }))
      }
      postMessage(true)
    }
  } catch {
    postMessage(false)
  }
})

/** Waits for as long as nobody answers: the page ends this worker when it gives up. */
async function bytesOf(url: string, secret: string): Promise<Uint8Array | undefined> {
  for (;;) {
    try {
      const response = await fetch(url, { headers: { authorization: `Bearer ${secret}` } })
      return response.ok ? new Uint8Array(await response.arrayBuffer()) : undefined
    } catch {
      await new Promise((done) => setTimeout(done, pauseMs))
    }
  }
}
