const pieceLength = 500_000

/** Hands a text to a worker, as one `{ text }` after the other: a long one at once would hold up the page. */
export async function postText(worker: Worker, text: string, signal: AbortSignal): Promise<void> {
  for (let start = 0; start < text.length && !signal.aborted; start += pieceLength) {
    worker.postMessage({ text: text.slice(start, start + pieceLength) })
    await new Promise((resume) => setTimeout(resume))
  }
}
