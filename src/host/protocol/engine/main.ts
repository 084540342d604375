import { errorText } from '../../../base/error-text'
import type { ProtocolSendAnswer } from '../../../bridge/services/protocol'
import { failureText } from '../../network/failure-text'
import { RequestFailure } from '../../network/request-failure'
import type { FromEngine, ToEngine } from './line'
import { runRequest } from './run-request'

// The program of the process that sends requests. It ends with the host.
const running = new Map<number, AbortController>()
const say = (message: FromEngine) => void (process.connected && process.send?.(message))

process.on('disconnect', () => process.exit())
process.on('message', async (message: ToEngine) => {
  const { id } = message
  if ('stop' in message) return void running.get(id)?.abort(new Error('Request cancelled.'))
  const stop = new AbortController()
  running.set(id, stop)
  say({ id, answer: await answerTo(message.order, stop.signal, (event) => say({ id, event })) })
  running.delete(id)
})

async function answerTo(
  ...[order, signal, onEvent]: Parameters<typeof runRequest>
): Promise<ProtocolSendAnswer> {
  try {
    return { success: true, ...(await runRequest(order, signal, onEvent)) }
  } catch (error) {
    const code = error instanceof RequestFailure ? error.code : undefined
    const message = code ? errorText(error) : failureText(error)
    return { success: false, error: message, ...(code && { code }), result: { error: { code, message } } }
  }
}
