export interface TextRequest {
  url: string
  secret: string | null
}

// Answers the text, or nothing when it can't be had.
addEventListener('message', async ({ data: { url, secret } }: MessageEvent<TextRequest>) => {
  try {
    const response = await fetch(url, { headers: { authorization: `Bearer ${secret}` } })
    // Decodes many times faster than the response's own text().
    const decoder = new TextDecoder('utf-8', { ignoreBOM: true })
    postMessage(response.ok ? decoder.decode(await response.arrayBuffer()) : undefined)
  } catch {
    postMessage(undefined)
  }
})
