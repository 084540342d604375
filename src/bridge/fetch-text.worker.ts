export interface TextRequest {
  url: string
  secret: string | null
}

/** Small enough for a page to take in between two frames. */
const pieceBytes = 1_000_000

// Answers the text in pieces, then true; false when it can't be had.
addEventListener('message', async ({ data: { url, secret } }: MessageEvent<TextRequest>) => {
  try {
    const response = await fetch(url, { headers: { authorization: `Bearer ${secret}` } })
    const bytes = new Uint8Array(await response.arrayBuffer())
    // Decodes many times faster than the response's own text().
    const decoder = new TextDecoder('utf-8', { ignoreBOM: true })
    for (let at = 0; response.ok && at < bytes.length; at += pieceBytes) {
      const stream = at + pieceBytes < bytes.length
      postMessage(decoder.decode(bytes.subarray(at, at + pieceBytes), { stream }))
    }
    postMessage(response.ok)
  } catch {
    postMessage(false)
  }
})
