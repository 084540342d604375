/*
 * Checks what the store of a debug session does beyond plain assignment. Each test makes its own
 * store from the same saved request, calls the setters, and reads the state again through
 * `getState`. Covered are the link between URL and path parameters, the conversion of old headers
 * into rows, the pairing of an error with its code, and the limits on console entries.
 */
import { expect, test, vi } from 'vitest'
import { initialRequest } from '../../request/model/sending/initial-request'
import { consoleEntriesFromScript } from '../../tools/console/console-entry'
import { createDebugSessionStore } from './debug-session-store'

const open = () => {
  const request = {
    serverOverrideId: null,
    url: 'http://a.example/',
    method: 'get',
    body: '',
    bodyType: '',
    headers: '{"X-Old":"1"}',
    values: {},
    scripts: { before: '', after: '' },
    parameters: [],
    settings: {} as never,
  }
  return createDebugSessionStore(
    initialRequest({
      protocol: 'http',
      request,
      config: {},
      summary: '',
      isSaved: true,
      auth: { type: 'none' },
      servers: [],
      activeServerId: '',
    }),
  )
}

test('path parameters come and go with the placeholders of the URL; those of the user stay', () => {
  const { getState, setState } = open()
  const own = { name: 'id', in: 'path' }
  setState({ parameters: [own] })
  const names = (url: string) => {
    getState().setUrl(url)
    return getState().parameters.map(({ name }) => name)
  }
  // A placeholder that appears twice gives one parameter. The double braces of {{base}} and the
  // {q} in the query give none.
  expect(names('{{base}}/{id}/{petId}/{petId}?q={q}')).toEqual(['id', 'petId'])
  const { parameters } = getState()
  names('/{petId}/x/{id}')
  // Merely reordering the placeholders keeps the very same array, so views that select
  // `parameters` see no change.
  expect(getState().parameters).toBe(parameters)
  // Without placeholders petId goes, as it came from the URL. The id stays, because it was set
  // before any URL named it.
  expect(names('/pets')).toEqual(['id'])
})

test('headers of earlier requests become rows, so that what is typed there counts', () => {
  const { parameters, values, headersText } = open().getState()
  expect(parameters).toEqual([{ name: 'X-Old', in: 'header', schema: { type: 'string' } }])
  expect([values, headersText]).toEqual([{ '["header","X-Old"]': { value: '1', enabled: true } }, '{}'])
})

test('an error keeps its code until it is gone', () => {
  const { getState } = open()
  getState().setError('slow', 'timeout')
  // No code is passed here, so the new text keeps "timeout". Only the empty text below resets the
  // code to null.
  getState().setError('still slow')
  expect(getState().errorCode).toBe('timeout')
  getState().setError('')
  expect(getState().errorCode).toBeNull()
})

test('the console holds plain data of a bounded size, whatever a script prints', () => {
  const { getState, subscribe } = open()
  const circle: Record<string, unknown> = { deep: [[[[[['x']]]]]], fail: new Error('no') }
  circle.self = circle
  // A getter can run foreign code, so copying must not call it. If it is called, the test fails.
  Object.defineProperty(circle, 'trap', { enumerable: true, get: () => expect.fail('called') })
  const print = (...messages: unknown[]) => consoleEntriesFromScript([{ level: 'trace', messages }])
  getState().setConsoleEntries(print(circle, 10n, 'x'.repeat(30_000), 'lost'))
  const [entry] = getState().consoleEntries
  expect(entry).toMatchObject({ kind: 'script', level: 'log' })
  const [object, big, long] = entry!.messages as [Record<string, unknown>, unknown, string]
  expect(object).toMatchObject({ self: '[Circular]', trap: '[Getter]', fail: expect.stringContaining('no') })
  // Deep nesting is cut off with a marker, and the bigint becomes text, as JSON can't hold one.
  expect([JSON.stringify(object.deep), big]).toEqual(['[[[[["… [truncated]"]]]]]', '10'])
  expect([long.length < 16_500, long.endsWith('… [truncated]')]).toEqual([true, true])

  const changed = vi.fn()
  subscribe(changed)
  // Adding nothing must not notify subscribers, or views would draw again for no reason.
  getState().appendConsoleEntries([])
  expect(changed).not.toHaveBeenCalled()
  // Forty entries make 640,000 characters, above the budget of 512 * 1024 = 524,288. With 32 there
  // are 512,000; one more would exceed it.
  for (let count = 0; count < 40; count++) getState().appendConsoleEntries(print('y'.repeat(16_000)))
  expect(getState().consoleEntries.length).toBe(32)
})
