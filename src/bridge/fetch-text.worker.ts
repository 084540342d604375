export interface TextRequest {
  urls: string[]
  secret: string | null
}

/** Small enough for a page to take in between two frames. */
const pieceBytes = 1_000_000

// Answers each text in pieces, then true; false when one can't be had.
addEventListener('message', async ({ data: { urls, secret } }: MessageEvent<TextRequest>) => {
  try {
    for (const url of urls) {
      const response = await fetch(url, { headers: { authorization: `Bearer ${secret}` } })
      if (!response.ok) return postMessage(false)
      const bytes = new Uint8Array(await response.arrayBuffer())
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
