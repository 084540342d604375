import { randomUUID } from 'node:crypto'
import type { Caller, Host } from './host'

/** How long pages may write before the user is asked. */
const patienceMs = 10_000
/** A page that hangs must not keep the program alive for ever. */
const signOfLifeMs = 3000

/**
 * Asks each window to write what is pending and waits for its word. Answers the texts of those that could not, or not
 * yet; a window that has gone or hangs has nothing more to say.
 */
export async function flushWindows(host: Host): Promise<{ caller: Caller; error: string }[]> {
  const refusals = await Promise.all(
    // What a page that is away has not sent yet waits in its browser.
    host.windows
      .filter(({ isAway }) => !isAway)
      .map(async (caller) => ({ caller, error: await flush(host, caller) })),
  )
  return refusals.filter(
    (refusal): refusal is { caller: Caller; error: string } => refusal.error !== undefined,
  )
}

async function flush(host: Host, caller: Caller): Promise<string | undefined> {
  // A page that is asked again while it writes says so.
  const word = (await wordOf(host, caller, patienceMs)) ?? (await wordOf(host, caller, signOfLifeMs))
  return word?.error
}

function wordOf(host: Host, caller: Caller, patience: number): Promise<{ error?: string } | undefined> {
  const token = randomUUID()
  return new Promise((resolve) => {
    const done = (word?: { error?: string }) => {
      clearTimeout(timer)
      stop()
      resolve(word)
    }
    const timer = setTimeout(done, patience)
    const stop = host.onNotice('chat-sessions:flushed', (answer, from) => {
      if (from === caller && answer.token === token) done(answer)
    })
    caller.gone.addEventListener('abort', () => done({}), { once: true })
    caller.send('chat-sessions:prepare-quit', { token })
  })
}
