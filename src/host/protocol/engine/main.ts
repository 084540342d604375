import type { FromEngine, ToEngine } from './line'
import { runRequest } from './run-request'

// The program of the process that sends requests. It ends with the host.
const running = new Map<number, AbortController>()
const questions = new Map<string, (isAllowed: boolean) => void>()
const say = (message: FromEngine) => void (process.connected && process.send?.(message))

process.on('disconnect', () => process.exit())
process.on('message', async (message: ToEngine) => {
  if ('expectsScripts' in message) return (await import('./scripts')).expectScripts()
  const { id } = message
  if ('stop' in message) return void running.get(id)?.abort(new Error('Request cancelled.'))
  if ('host' in message) return questions.get(`${id} ${message.host}`)?.(message.isAllowed)
  const stop = new AbortController()
  running.set(id, stop)
  const ask = (host: string) =>
    new Promise<boolean>((resolve) => {
      questions.set(`${id} ${host}`, resolve)
      say({ id, host })
    }).finally(() => questions.delete(`${id} ${host}`))
  say({ id, answer: await runRequest(message.order, stop.signal, (event) => say({ id, event }), ask) })
  running.delete(id)
})
