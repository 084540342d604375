import { flushWindows } from '../host/flush-windows'
import type { Host } from '../host/host'

/**
 * Ends the program once every window has written what is pending. A window that can't write keeps it open, until
 * the user decides to quit anyway.
 */
export function createQuit(host: Host, end: () => Promise<void>) {
  let quitting = false
  let asking = false
  /** @param insists a question that stands there unanswered is no reason to stay */
  return async ({ insists = false } = {}): Promise<void> => {
    if (asking && insists) return end()
    if (quitting) return
    quitting = true
    try {
      for (const { caller, error } of await flushWindows(host)) {
        asking = true
        const anyway = await host.ask(caller, {
          kind: 'confirm',
          title: 'hostQuestions.quit.title',
          text: error,
          accept: 'hostQuestions.quit.accept',
          cancel: 'hostQuestions.quit.cancel',
          danger: true,
        })
        if (!anyway) return
      }
      await end()
    } finally {
      quitting = false
      asking = false
    }
  }
}
