/*
 * Connects a window to a language model: it registers the host's handlers for chatting, cancelling
 * and managing the user's own model, and returns a transport with the same reach for the rest of
 * the host. Chat and `post` both cut the path out of the address and pass it to one shared `ask`,
 * while a connection attempt tries the new model over the same transport. Chat and connect run
 * under a request id, which is what a later cancel names. The handlers turn failures into answers,
 * whereas `post` rejects.
 */
import { addressesMeant } from '../../ai/model/own-model'
import { type AiTransport, UnreachableError } from '../../ai/model/transport'
import { errorText } from '../../base/error-text'
import type { AiBackend } from '../../bridge/services/ai'
import { answering } from '../answering'
import type { Caller, Host } from '../host'
import { requestUnderWay, stopRequest } from '../network/running-requests'
import { storedTransport } from '../settings/stored-transport'
import { aiAddresses } from './answer-ai-address'
import { postOnce } from './post-once'
import { storedModel } from './stored-model'
import { tryModel } from './try-model'

/** The page gives up first and says after how long; only where it does not is this the limit. */
const slackMs = 2000

/**
 * The window's way to a model, and the connection to one of the user's own. Answers the same way for other services
 * of the host.
 */
export function serveAi(host: Host, service = process.env.KORRINDAL_SERVICE): AiTransport {
  const transport = postOnce(() => storedTransport(host.folder))
  const stored = storedModel(host.folder)
  const ask = aiAddresses({
    transport,
    service,
    ownModel: stored.read,
    secrets: () => host.secrets(),
  })

  // The store is read whenever this function is called, so a key connected later is found too.
  // Without a stored model the list holds one empty text.
  host.keepsSecrets(async () => [(await stored.read())?.key ?? ''])

  async function underWay<Result>(
    requestId: string,
    caller: Caller,
    work: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const { signal, over } = requestUnderWay(requestId)
    try {
      // Two things can end the work: a cancel with this id, or the caller going away.
      return await work(AbortSignal.any([signal, caller.gone]))
    } finally {
      over()
    }
  }

  host.handle('ai:chat', ({ requestId, url, headers, body, words, timeoutMs }, caller) =>
    underWay(requestId, caller, async (signal) => {
      const path = pathIn(url)
      // An address ending in "/api/ai/chat/completions?x=1" gives "/chat/completions": host and
      // query are dropped. A text that is no URL gives undefined.
      if (!path || typeof body !== 'string') {
        return { success: false, kind: 'validation', error: 'This is no address of an AI service.' }
      }
      try {
        const response = await ask(path, { headers, body, words, signal, timeoutMs: timeoutMs + slackMs })
        const { status, statusText } = response
        // Success means only that a server answered: a status of 401 or 500 comes back this way
        // too. The body is read inside the `try`, so a connection that breaks halfway is still
        // told as a failure.
        return { success: true, status, statusText, bodyText: await response.text() }
      } catch (error) {
        // The signal is asked first, because a cancelled request can fail with an error of any
        // class and would otherwise be told as a network failure or a wrong input.
        const kind = signal.aborted ? 'aborted' : error instanceof UnreachableError ? 'network' : 'validation'
        return { success: false, kind, error: errorText(error) }
      }
    }),
  )

  host.handle('ai:cancel', ({ requestId }) => {
    stopRequest(requestId)
    return { success: true }
  })

  const readBackend = async (): Promise<{ backend: AiBackend }> => {
    // A service named by the environment wins, and the stored model is then not even read.
    if (service) return { backend: { kind: 'service' } }
    const own = await stored.read()
    if (!own) return { backend: { kind: 'none' } }
    const { address, model, key } = own
    // The page learns whether there is a key, but not the key itself.
    return { backend: { kind: 'own', address, model, hasKey: key !== '' } }
  }

  host.handle('ai-model:read', () =>
    answering(readBackend, 'The connection to your AI model could not be read.'),
  )

  host.handle('ai-model:connect', ({ requestId, address, model, key }, caller) =>
    underWay(requestId, caller, (signal) =>
      answering(async () => {
        // Only a missing key falls back to the stored one. An empty text is a given value for
        // `??`, so it connects without a key.
        const wanted = { address, model: model.trim(), key: key?.trim() ?? (await keyFor(address)) }
        const own = await tryModel(wanted, transport, signal)
        // A cancel that comes just as the model has answered must not replace the stored
        // connection.
        signal.throwIfAborted()
        await stored.write(own)
        return readBackend()
      }),
    ),
  )

  host.handle('ai-model:disconnect', () =>
    answering(async () => {
      await stored.write(null)
      return readBackend()
    }),
  )

  return {
    post: (url, options) => {
      const path = pathIn(url)
      return path ? ask(path, options) : Promise.reject(new Error('This is no address of an AI service.'))
    },
  }

  /** The stored key, but for no other server than its own. */
  async function keyFor(address: string): Promise<string> {
    // Origins are compared, that is scheme, host and port. Another path on the stored server keeps
    // the key; another port gets an empty one.
    const own = await stored.read()
    const originOf = (url: string) => new URL(url).origin
    return own && originOf(addressesMeant(address)[0]!) === originOf(own.address) ? own.key : ''
  }
}

/** What follows "/api/ai" in an address. */
const pathIn = (url: string) =>
  URL.canParse(url) ? /^\/api\/ai(\/.+)$/.exec(new URL(url).pathname)?.[1] : undefined
