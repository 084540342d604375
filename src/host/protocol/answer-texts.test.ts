import { expect, test } from 'vitest'
import { useEngine } from './test/engine-for-tests'
import { serve } from './test/servers'

const engine = useEngine()

async function answerOf(type: string, body: Buffer) {
  const serverUrl = await serve((_, response) => {
    response.setHeader('Set-Cookie', 'lang=de')
    if (type) response.setHeader('Content-Type', type)
    response.end(body)
  })
  const order = { spec: {}, target: { path: '/', method: 'GET' }, serverUrl, sessionId: 'one', network: {} }
  const answer = await engine.send(order, AbortSignal.timeout(60_000), () => {})
  return answer.result.response!
}

const latin = (text: string) => Buffer.from(text, 'latin1')
const wide = (text: string) => Buffer.from(`\uFEFF${text}`, 'utf16le')

test.each<[string, string, Buffer, string]>([
  ['a text in UTF-8', 'text/plain', Buffer.from('Käse'), 'Käse'],
  ['the set that its headers name', 'text/csv; charset=windows-1252', latin('a;Käse'), 'a;Käse'],
  [
    'XML that names its own',
    'application/xml',
    latin('<?xml version="1.0" encoding="ISO-8859-1"?><a>Käse</a>'),
    '<?xml version="1.0" encoding="ISO-8859-1"?><a>Käse</a>',
  ],
  ['a table that names none', 'text/csv', latin('Käse;1'), 'Käse;1'],
  ['UTF-8 with its mark', 'text/csv', Buffer.from('\uFEFFKäse;1'), 'Käse;1'],
  ['UTF-16 with its mark', 'text/csv', wide('Käse;1'), 'Käse;1'],
  ['UTF-16 the other way round', 'text/plain', wide('Käse').swap16(), 'Käse'],
  ['UTF-16 without a type', '', wide('Käse'), 'Käse'],
])('%s is read as it was written', async (_, type, body, text) => {
  const { media, ...answer } = await answerOf(type, body)
  expect([answer.body, media]).toEqual([text, undefined])
  // Whoever saves it gets what came.
  expect(Buffer.from(answer.bytes ?? text, answer.bytes ? 'base64' : 'utf8')).toEqual(body)
})

test('what is no text comes with its bytes, whatever its type says; and the cookie that goes back is told', async () => {
  const table = Buffer.from('PK\x03\x04\x14\0\x06\0 more')
  for (const type of [
    'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
    'text/plain',
    '',
  ]) {
    const { body, media, cookies } = await answerOf(type, table)
    expect([body, media]).toEqual(['', `data:application/octet-stream;base64,${table.toString('base64')}`])
    expect(cookies).toEqual({ lang: 'de' })
  }
})

test('a body that only its variables spoil is held back, and goes out if somebody wants it to', async () => {
  const heard: string[] = []
  const serverUrl = await serve(async (request, response) => {
    for await (const chunk of request) heard.push(String(chunk))
    response.end()
  })
  const order = {
    spec: {},
    target: { path: '/', method: 'POST' },
    serverUrl,
    sessionId: 'one',
    network: {},
    values: { header: { 'Content-Type': 'application/json' }, body: '{"n": {{n}}}' },
    variables: { n: 'seven' },
  }
  const send = (more: object) => engine.send({ ...order, ...more }, AbortSignal.timeout(60_000), () => {})
  expect(await send({})).toMatchObject({ success: false, code: 'HELD_BACK' })
  expect(heard).toEqual([])
  expect(await send({ isAsItIs: true })).toMatchObject({ success: true })
  expect(heard).toEqual(['{"n": seven}'])
})
