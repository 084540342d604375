import type { Line } from './line'

export type BeforeQuit = () => unknown

/**
 * The host asks each window to write what is pending before it quits. The first failure stops the quit and
 * shows the user why.
 */
export function answerQuitRequests(line: Line, announcesItself: boolean) {
  const callbacks = new Set<BeforeQuit>()

  const flush = () => Promise.all([...callbacks].map(async (callback) => callback()))

  line.listen('chat-sessions:prepare-quit', async (message) => {
    const { token } = message as { token: string }
    try {
      await flush()
      line.notify('chat-sessions:flushed', { token })
    } catch (error) {
      const text = (error as Error | undefined)?.message || String(error)
      line.notify('chat-sessions:flushed', { token, error: text })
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
