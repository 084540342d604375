import type { Wish } from '../wish'
import type { FromEngine, ToEngine } from './line'
import { runRequest } from './run-request'

// The program of the process that sends requests. It ends with the host.
const running = new Map<number, AbortController>()
const questions = new Map<number, (isGranted: boolean) => void>()
let lastQuestion = 0
const say = (message: FromEngine) => void (process.connected && process.send?.(message))

process.on('disconnect', () => process.exit())
process.on('message', async (message: ToEngine) => {
  if ('expectsScripts' in message) return (await import('./scripts')).expectScripts()
  const { id } = message
  if ('stop' in message) return void running.get(id)?.abort(new Error('Request cancelled.'))
  if ('question' in message) return questions.get(message.question)?.(message.isGranted)
  const stop = new AbortController()
  running.set(id, stop)
  const grant = (wish: Wish) => {
    const question = ++lastQuestion
    return new Promise<boolean>((resolve) => {
      questions.set(question, resolve)
      say({ id, question, wish })
    }).finally(() => questions.delete(question))
  }
  say({ id, answer: await runRequest(message.order, stop.signal, (event) => say({ id, event }), grant) })
  running.delete(id)
})
