import type { Line } from './line'

export type BeforeQuit = () => unknown

/** Whoever asks again has waited long, but both questions may have come at once to a page that was busy. */
const lastPatienceMs = 1000
const tooLate = () =>
  new Promise<never>((_, reject) => {
    setTimeout(() => reject(new Error('Your latest changes are still being written.')), lastPatienceMs)
  })

/**
 * The host asks each window to write what is pending before it quits. The first failure stops the quit and
 * shows the user why.
 */
export function answerQuitRequests(line: Line, announcesItself: boolean) {
  const callbacks = new Set<BeforeQuit>()

  const flush = () => Promise.all([...callbacks].map(async (callback) => callback()))

  let writing: Promise<unknown> | undefined
  line.listen('chat-sessions:prepare-quit', async (message) => {
    const { token } = message as { token: string }
    const answer = (error?: string) => line.notify('chat-sessions:flushed', { token, error })
    try {
      const isFirst = !writing
      writing ??= flush().finally(() => {
        writing = undefined
      })
      await (isFirst ? writing : Promise.race([writing, tooLate()]))
      answer()
    } catch (error) {
      answer((error as Error | undefined)?.message || String(error))
    }
  })

  return {
    flush,
    onBeforeQuit(callback: BeforeQuit) {
      callbacks.add(callback)
      if (announcesItself) line.notify('chat-sessions:ready')
      return () => {
        callbacks.delete(callback)
      }
    },
  }
}
