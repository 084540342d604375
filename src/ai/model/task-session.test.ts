import { expect, test } from 'vitest'
import { AiTaskSession, withAiTask } from './task-session'
import { type AiTransport, httpResponse } from './transport'

function service(answers: Record<string, [status: number, body: string][]>) {
  const calls: { path: string; body: Record<string, unknown> }[] = []
  const transport: AiTransport = {
    async post(url, { body }) {
      const path = url.replace('/api/ai', '')
      calls.push({ path, body: JSON.parse(body) })
      const [status, text] = answers[path]?.shift() ?? [200, '{}']
      return httpResponse(status, '', text)
    },
  }
  return { transport, calls }
}
const started: [number, string] = [200, '{"enabled":true,"status":"pending"}']
const ask = (session: AiTransport) =>
  session.post('/api/ai/chat/completions', { method: 'POST', headers: {}, body: '{"model":"m"}' })

test('the requests of a task are counted as one', async () => {
  const { transport, calls } = service({
    '/tasks/start': [started],
    '/tasks/finish': [
      [500, ''],
      [200, '{}'],
    ],
  })
  await withAiTask(transport, 'chat', async (session) => {
    await ask(session)
    await ask(session)
  })
  const [start, first, second, refused, finish] = calls
  const id = start!.body.id
  expect(start).toEqual({ path: '/tasks/start', body: { id, kind: 'chat' } })
  expect(first!.body).toEqual({ model: 'm', taskId: id, callId: expect.any(String) })
  expect(second!.body.taskId).toBe(id)
  expect(second!.body.callId).not.toBe(first!.body.callId)
  expect(refused).toEqual({ path: '/tasks/finish', body: { id, success: true } })
  expect(finish).toEqual(refused)
})

test('a service that does not count hears of no task', async () => {
  const { transport, calls } = service({ '/tasks/start': [[404, '']] })
  await withAiTask(transport, 'chat', ask)
  expect(calls.slice(1)).toEqual([{ path: '/chat/completions', body: { model: 'm' } }])
})

test('a task that is over takes no request; a failed one is reported as failed', async () => {
  const closed = service({ '/tasks/start': [[200, '{"enabled":true,"status":"closed"}']] })
  await expect(ask(new AiTaskSession(closed.transport, 'chat'))).rejects.toThrow('AI task is already closed.')

  const { transport, calls } = service({
    '/tasks/start': [started],
    '/tasks/finish': [
      [500, ''],
      [500, ''],
    ],
  })
  const failing = withAiTask(transport, 'review', async (session) => {
    await ask(session)
    throw new Error('The reply is useless.')
  })
  await expect(failing).rejects.toThrow('The reply is useless.')
  expect(calls.at(-1)!.body).toMatchObject({ success: false })
})
