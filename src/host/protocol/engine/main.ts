import type { FromEngine, ToEngine } from './line'
import { runRequest } from './run-request'

// The program of the process that sends requests. It ends with the host.
const running = new Map<number, AbortController>()
const say = (message: FromEngine) => void (process.connected && process.send?.(message))

process.on('disconnect', () => process.exit())
process.on('message', async (message: ToEngine) => {
  if ('expectsScripts' in message) return (await import('./scripts')).expectScripts()
  const { id } = message
  if ('stop' in message) return void running.get(id)?.abort(new Error('Request cancelled.'))
  const stop = new AbortController()
  running.set(id, stop)
  say({ id, answer: await runRequest(message.order, stop.signal, (event) => say({ id, event })) })
  running.delete(id)
})
