// @vitest-environment jsdom
import { expect, onTestFinished, test } from 'vitest'
import type { OpenApiDocument } from '../../openapi/document'
import type { AuthKind } from '../../request/model/auth/auth-config'
import { writeKeyBeside } from '../../request/model/auth/auth-fields'
import { AuthCapabilityTable, withAuthKind } from '../../request/model/auth/capability-table'
import { openDebugSession } from './open-debug-session'
import { findTarget } from './open-request'

const document = {
  components: { securitySchemes: { staff: { type: 'http', scheme: 'bearer' } } },
  security: [{ staff: [] }],
  paths: { '/a': { get: {} }, '/b': { get: {} } },
} as unknown as OpenApiDocument

function open(path: string, documentId: string) {
  const session = openDebugSession({ documentId, path, method: 'get' }, document)!
  onTestFinished(session.end)
  const { store } = session
  return {
    ...session,
    auth: () => store.getState().auth,
    chooseKind: (type: AuthKind) => store.getState().setAuth((auth) => withAuthKind(auth, type)),
    type: (fields: object) => store.getState().setAuth((auth) => ({ ...auth, ...fields })),
  }
}

test('what was typed for each kind of sign-in is there after a look at all the others, and after a restart', () => {
  const first = open('/a', 'kinds')
  const kinds = AuthCapabilityTable.filter(({ type }) => type !== 'none')
  for (const { type, requiresDesktop } of kinds) {
    first.chooseKind(type)
    first.type(requiresDesktop ? { parameters: { username: type } } : { username: type, token: type })
  }
  first.chooseKind('none')
  first.end()
  const again = open('/a', 'kinds')
  expect(again.auth().type).toBe('none')
  for (const { type, requiresDesktop } of kinds) {
    again.chooseKind(type)
    const { username, parameters } = again.auth()
    expect(requiresDesktop ? parameters?.username : username, type).toBe(type)
  }
})

test('after a test without sign-in a request can sign in as its document says again', () => {
  const [one, other] = [open('/a', 'follow'), open('/b', 'follow')]
  one.type({ token: 'ann' })
  expect(other.auth().token).toBe('ann')
  one.chooseKind('none')
  expect([one.auth().type, other.auth().token]).toEqual(['none', 'ann'])
  // Another person, for this request alone.
  one.chooseKind('bearer')
  one.type({ token: 'tom' })
  expect([one.auth().token, other.auth().token]).toEqual(['tom', 'ann'])
  other.type({ token: 'ann, later' })
  one.followSignIn()
  expect(one.auth().token).toBe('ann, later')
  // A saved request that shows the same person goes on following.
  one.choose({
    name: 'As ann',
    request: { url: '{{baseUrl}}/a' },
    auth: { type: 'bearer', token: 'ann, later' },
  })
  other.type({ token: 'ann, renewed' })
  expect(one.auth().token).toBe('ann, renewed')
  one.choose({ name: 'As tom', request: { url: '{{baseUrl}}/a' }, auth: { type: 'bearer', token: 'tom' } })
  expect([one.auth().token, other.auth().token]).toEqual(['tom', 'ann, renewed'])
  one.followSignIn()
  other.type({ token: 'ann, later' })
  one.end()
  expect(open('/a', 'follow').auth()).toMatchObject({ token: 'ann, later', scheme: 'staff' })
})

test('another document that calls its sign-in the same is signed in by its own', () => {
  const [mine, theirs] = [open('/a', 'mine'), open('/a', 'theirs')]
  mine.type({ token: 'ann' })
  expect([theirs.auth().token, open('/b', 'theirs').auth().token]).toEqual([undefined, undefined])
  theirs.type({ token: 'tom' })
  expect([mine.auth().token, open('/b', 'mine').auth().token]).toEqual(['ann', 'ann'])
})

test('what was typed for another kind of sign-in outlives a change of the shared one', () => {
  const [one, other] = [open('/a', 'kept'), open('/b', 'kept')]
  one.chooseKind('basic')
  one.type({ username: 'tom' })
  one.followSignIn()
  other.type({ token: 'renewed' })
  expect(one.auth().token).toBe('renewed')
  one.chooseKind('basic')
  expect(one.auth().username).toBe('tom')
})

test('an operation that asks for two credentials has a field for each, and all who need one share it', () => {
  const securitySchemes = {
    app: { type: 'apiKey', in: 'header', name: 'X-App-Id' },
    key: { type: 'apiKey', in: 'query', name: 'app_key' },
    staff: { type: 'http', scheme: 'bearer' },
  }
  const get = (...names: string[]) => ({
    get: { security: [Object.fromEntries(names.map((name) => [name, []]))] },
  })
  const paths = { '/both': get('app', 'key'), '/all': get('app', 'staff', 'key'), '/one': get('key') }
  const document = { components: { securitySchemes }, paths } as unknown as OpenApiDocument
  const open = (path: string) => {
    const session = openDebugSession({ documentId: 'two', path, method: 'get' }, document)!
    onTestFinished(session.end)
    return session.store.getState
  }
  const [both, all, one] = [open('/both'), open('/all'), open('/one')]
  expect(all().auth).toMatchObject({
    type: 'bearer',
    keys: { app: { key: 'X-App-Id' }, key: { in: 'query' } },
  })
  both().setAuth((auth) => writeKeyBeside({ ...auth, value: 'id-1' }, 'key', 'key-1'))
  expect([one().auth.value, all().auth.keys?.key?.value, all().auth.keys?.app?.value]).toEqual([
    'key-1',
    'key-1',
    'id-1',
  ])
  one().setAuth((auth) => ({ ...auth, value: 'key-2' }))
  expect([both().auth.value, both().auth.keys?.key?.value]).toEqual(['id-1', 'key-2'])
  all().setAuth((auth) => writeKeyBeside(auth, 'key', 'key-3'))
  expect([one().auth.value, both().auth.keys?.key?.value]).toEqual(['key-3', 'key-3'])
})

test('a request that moves takes its own sign-in along', () => {
  const session = open('/a', 'moved')
  session.chooseKind('basic')
  session.type({ username: 'ann', password: 'q7Rt9vBx' })
  session.move({ documentId: 'moved', path: '/b', method: 'get' })
  session.end()
  expect(open('/b', 'moved').auth()).toMatchObject({ type: 'basic', username: 'ann', password: 'q7Rt9vBx' })
})

test('what was typed to sign in stays while the document is written, also when it names another sign-in', () => {
  const session = open('/a', 'written')
  const write = (name: string, scheme: object) => {
    const next = {
      ...document,
      components: { securitySchemes: { [name]: scheme } },
      security: [{ [name]: [] }],
    }
    session.follow(findTarget({ documentId: 'written', path: '/a', method: 'get' }, next as never)!)
  }
  write('people', { type: 'http', scheme: 'basic' })
  expect(session.auth(), 'nothing was typed yet').toMatchObject({ type: 'basic', scheme: 'people' })
  session.type({ username: 'ann' })
  write('keys', { type: 'apiKey', in: 'header', name: 'X-Key' })
  expect(session.auth()).toMatchObject({ type: 'basic', username: 'ann' })
})
