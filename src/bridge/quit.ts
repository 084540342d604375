import type { Line } from './line'

export type BeforeQuit = () => unknown

/**
 * The host asks each window to write what is pending before it quits. The first failure stops the quit and
 * shows the user why.
 */
export function answerQuitRequests(line: Line, announcesItself: boolean) {
  const callbacks = new Set<BeforeQuit>()

  const flush = () => Promise.all([...callbacks].map(async (callback) => callback()))

  let isWriting = false
  line.listen('chat-sessions:prepare-quit', async (message) => {
    const { token } = message as { token: string }
    const answer = (error?: string) => line.notify('chat-sessions:flushed', { token, error })
    if (isWriting) return answer('Your latest changes are still being written.')
    isWriting = true
    try {
      await flush()
      answer()
    } catch (error) {
      answer((error as Error | undefined)?.message || String(error))
    } finally {
      isWriting = false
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
