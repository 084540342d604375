/*
 * Switches between tools and takes choices back on one store, checking the body after the steps.
 * The steps build on each other: what was typed for a tool earlier is expected again later.
 */
import { expect, test } from 'vitest'
import type { RequestState } from '../../request/model/sending/request-state'
import { createDebugSessionStore } from '../session/debug-session-store'
import { chooseCapability, takeChoiceBack } from './choose-capability'

const tool = (name: string) => ({ kind: 'tool', name }) as const

test('no choice costs what was typed for a tool', () => {
  const own = '{"method": "completion/complete", "params": {}}'
  const store = createDebugSessionStore({ body: own } as RequestState)
  const body = () => store.getState().body
  chooseCapability(store, tool('echo'))
  expect(JSON.parse(body())).toEqual({ method: 'tools/call', params: { name: 'echo', arguments: {} } })
  // The list is evaluated in order: the first call restores the body, and the second has no choice
  // left to take back.
  expect([takeChoiceBack(store), body(), takeChoiceBack(store)]).toEqual([true, own, false])

  // Cut off inside a string on purpose. With the ending added it is valid JSON, and without it
  // half a body.
  const typed = '{"method": "tools/call", "params": {"name": "echo", "arguments": {"text": "typed'
  chooseCapability(store, tool('echo'))
  store.getState().setBody(`${typed}"}}}`)
  // The tool is chosen already, so the typed argument must not be reset.
  chooseCapability(store, tool('echo'))
  expect(body()).toBe(`${typed}"}}}`)
  chooseCapability(store, tool('add'))
  expect(body()).toContain('"add"')
  chooseCapability(store, tool('echo'))
  expect(body()).toBe(`${typed}"}}}`)

  // What was typed since is not what the choice has brought.
  chooseCapability(store, tool('add'))
  store.getState().setBody(body().replace('{}', '{"a": 1}'))
  expect([takeChoiceBack(store), body().includes('"a": 1')]).toEqual([false, true])

  // Half a body has no name yet.
  store.getState().setBody(typed)
  chooseCapability(store, tool('add'))
  expect([takeChoiceBack(store), body()]).toEqual([true, typed])
})
