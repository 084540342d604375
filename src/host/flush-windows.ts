import { randomUUID } from 'node:crypto'
import type { Caller, Host } from './host'

/** A page that hangs must not keep the program alive for ever. */
const patienceMs = 10_000

/**
 * Asks each window to write what is pending and waits for its word. Answers the texts of those that could not;
 * a window that has gone or hangs has nothing more to say.
 */
export async function flushWindows(
  host: Host,
  patience = patienceMs,
): Promise<{ caller: Caller; error: string }[]> {
  const refusals = await Promise.all(
    host.windows.map(async (caller) => ({ caller, error: await flush(host, caller, patience) })),
  )
  return refusals.filter(
    (refusal): refusal is { caller: Caller; error: string } => refusal.error !== undefined,
  )
}

function flush(host: Host, caller: Caller, patience: number): Promise<string | undefined> {
  const token = randomUUID()
  return new Promise<string | undefined>((resolve) => {
    const done = (error?: string) => {
      clearTimeout(timer)
      stop()
      resolve(error)
    }
    const timer = setTimeout(done, patience)
    const stop = host.onNotice('chat-sessions:flushed', (answer, from) => {
      if (from === caller && answer.token === token) done(answer.error)
    })
    caller.gone.addEventListener('abort', () => done(), { once: true })
    caller.send('chat-sessions:prepare-quit', { token })
  })
}
