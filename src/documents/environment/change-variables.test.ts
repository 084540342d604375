// @vitest-environment jsdom
import { beforeEach, expect, test } from 'vitest'
import { useDocumentStore } from '../use-document-store'
import { useVariablesStore } from '../variables/variables-store'
import {
  addEnvironment,
  addVariable,
  changeVariable,
  defineMissing,
  dropUnfilled,
  findVariable,
  importEnvironment,
  removeEnvironment,
  removeVariable,
  setVariable,
  typeBaseUrl,
} from './change-variables'
import { changeForNow } from './take-back'

const state = useVariablesStore.getState
const named = () => state().variables.map(({ name, value }) => `${name}=${value}`)

beforeEach(() => {
  useDocumentStore.setState({ activeId: 'd' })
  // The store outlives each test, so its lists are emptied. With d as the open document, new
  // variables get givenTo ['d'].
  useVariablesStore.setState({ servers: [], activeServerId: '', variables: [] })
})

const globals = (name: string, value = '1') => {
  const id = addVariable({ scope: 'globals' })
  changeVariable(id, { name, value })
  return id
}

test('a variable that was removed by mistake comes back to its place, once, whatever was done meanwhile', () => {
  const [a, b] = [globals('a'), globals('b')]
  globals('c')
  const takeBack = removeVariable(b)
  // An unknown id finds no variable to remove: the list keeps its entries, and the returned
  // function does nothing.
  removeVariable('gone')()
  expect(named()).toEqual(['a=1', 'c=1'])
  changeVariable(a, { value: '2' })
  // b goes back in at index 1 of the list as it is now, not of a saved copy, so a keeps the 2 it
  // got meanwhile.
  takeBack()
  expect(named()).toEqual(['a=2', 'b=1', 'c=1'])
  expect(state().variables[1]).toMatchObject({ id: b, givenTo: ['d'], enabled: true })
})

test('a missing name gets a place where the open document looks, and goes again if nobody fills it in', () => {
  const staging = addEnvironment({ name: 'Staging', url: 'https://a.test' })
  useVariablesStore.setState({ activeServerId: staging })
  const off = { name: 'old', scope: 'environment', serverId: staging, value: 'kept', enabled: false } as const
  setVariable(off)
  // old exists but is switched off, so it is switched on with its value kept, while token and user
  // are added behind it. The ids follow the names asked for, not the list: ids[1] is user.
  const ids = defineMissing(['token', 'user', 'old'])
  expect(state().variables.map(({ name, serverId, enabled }) => [name, serverId, enabled])).toEqual([
    ['old', staging, true],
    ['token', staging, true],
    ['user', staging, true],
  ])
  changeVariable(ids[1]!, { value: 'https://b.test/x' })
  expect(findVariable({ name: 'user', scope: 'environment', serverId: staging })).toMatchObject({
    typedOrigin: 'https://b.test',
  })
  // This one is empty too, but not among the ids, so dropUnfilled keeps it; of the three that are,
  // only token still has no value.
  globals('empty', '')
  dropUnfilled(ids)
  expect(named()).toEqual(['old=kept', 'user=https://b.test/x', 'empty='])

  removeEnvironment(staging)
  expect([named(), state().servers, state().activeServerId]).toEqual([['empty='], [], ''])
})

test('of namesakes the one that is switched on gets the new value, and keeps its mark', () => {
  const off = globals('key', 'other')
  changeVariable(off, { enabled: false })
  const on = globals('key', 'old')
  changeVariable(on, { secret: true })
  const entry = { name: 'key', scope: 'globals', enabled: true } as const
  // The first namesake is switched off, so findVariable picks the second. The entry has no secret
  // field, so spreading it over the old variable leaves that mark.
  setVariable({ ...entry, value: 'new' })
  // Scope and environment are part of the place, so no variable matches here and a third one is
  // added.
  setVariable({ ...entry, scope: 'environment', serverId: 'e', value: 'elsewhere' })
  expect(named()).toEqual(['key=other', 'key=new', 'key=elsewhere'])
  expect(state().variables[1]).toMatchObject({ id: on, secret: true })
})

test('what was changed for now is taken back alone, unless somebody has changed the same since', () => {
  const mine = globals('mine')
  const theirs = globals('theirs')
  const first = changeForNow(() => {
    changeVariable(mine, { value: 'for now' })
    removeVariable(theirs)
    useVariablesStore.setState({ activeServerId: addEnvironment({ name: 'New' }) })
  })
  globals('later')
  // The value, the removed variable and the active environment come back and the new environment
  // goes, while later, added outside the callback, stays.
  expect(first()).toBe(true)
  expect(named()).toEqual(['mine=1', 'theirs=1', 'later=1'])
  expect([state().servers, state().activeServerId]).toEqual([[], ''])

  const second = changeForNow(() => changeVariable(mine, { value: 'for now' }))
  // The value is no longer the one set for now, so taking back answers false and leaves the newer
  // one.
  changeVariable(mine, { value: 'by hand' })
  expect(second()).toBe(false)
  expect(named()[0]).toBe('mine=by hand')

  let made = ''
  const third = changeForNow(() => {
    made = addEnvironment({ name: 'New' })
  })
  // The environment itself is unchanged, but a variable is now bound to it, which is enough to
  // keep it.
  setVariable({ name: 'x', scope: 'environment', serverId: made, value: '1', enabled: true })
  expect(third(), 'it has got variables since').toBe(false)
  expect(state().servers).toHaveLength(1)
})

test('who has chosen an environment for a document means it with the address that is typed for it later', () => {
  const chosenFor = { d: 'https://a.test', other: null }
  const id = addEnvironment({ name: 'Staging', url: 'https://a.test', chosenFor })
  const untouched = addEnvironment({ name: 'Live', url: 'https://a.test', chosenFor })
  // Only an environment whose url changed is rewritten: the choice for d moves to the new address,
  // the null for other stays null, and Live keeps its choices although it had the same url.
  typeBaseUrl(id, 'https://b.test')
  const of = (wanted: string) => state().servers.find((server) => server.id === wanted)!
  expect(of(id)).toMatchObject({ url: 'https://b.test', chosenFor: { d: 'https://b.test', other: null } })
  expect(of(untouched).chosenFor).toEqual(chosenFor)
})

test('the same environment file is there once, and another one of its name beside it', () => {
  const file = (value: string) =>
    JSON.stringify({
      name: 'Staging',
      _postman_variable_scope: 'environment',
      values: [{ key: 'tenant', value, enabled: true }],
    })
  const first = importEnvironment(file('acme'))
  // Name and variables match, so the environment that is already held is returned, the very same
  // object, and nothing is added.
  expect(importEnvironment(file('acme'))).toBe(first)
  importEnvironment(file('other'))
  expect(state().servers.map(({ name }) => name)).toEqual(['Staging', 'Staging 2'])
  expect(named()).toEqual(['tenant=acme', 'tenant=other'])
})
