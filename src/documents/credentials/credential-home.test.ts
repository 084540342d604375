// @vitest-environment jsdom
import { IDBFactory } from 'fake-indexeddb'
import { expect, test, vi } from 'vitest'
import type { OpenApiDocument } from '../../openapi/document'
import type { AuthConfig } from '../../request/model/auth/auth-config'
import type { Variable } from '../../request/model/variables'
import { newPage } from '../test/new-page'

const named = (...urls: string[]): OpenApiDocument => ({
  openapi: '3.1.0',
  info: { title: 'Shop', version: '1' },
  servers: urls.map((url) => ({ url })),
  paths: {},
})
const bearer: AuthConfig = { type: 'bearer', token: 'a-typed-token-77' }
/**
 * The id is part of the value, so an expectation such as 'a-live-key-own' tells which variable it
 * came from. What is passed in more wins over the defaults.
 */
const variable = (id: string, more: Partial<Variable>): Variable => {
  return { id, name: id, value: `a-live-key-${id}`, scope: 'globals', enabled: true, secret: true, ...more }
}

/** The page as it is after a restart. Where that does not matter, the last one is as good. */
let page: ReturnType<typeof open> | undefined
/**
 * Keeps the promise, not its result, so tests that take any page share one set of modules and
 * whatever state earlier tests left in them.
 */
const anyPage = () => (page ??= open())
const restart = () => (page = open())
/**
 * The modules are imported here, after newPage, because an import at the top would run once,
 * before any test, and could not stand for a restart.
 */
async function open() {
  await newPage()
  const { credentialHome } = await import('./credential-home')
  const { useVariablesStore } = await import('../variables/variables-store')
  return {
    ...(await import('./chosen-origins')),
    ...(await import('../requests/auth-storage')),
    ...(await import('../../platform/secrets-of-page')),
    variables: useVariablesStore,
    // Reads the variables at the time of the call, so a setState between two calls counts in the
    // second.
    home: (documentId: string, document: OpenApiDocument, auth?: AuthConfig) =>
      credentialHome(documentId, { document, auth, variables: useVariablesStore.getState().variables }),
  }
}

test('credentials belong where their document led first, and where its user has sent them, after a restart too', async () => {
  // One empty in-memory factory for both pages of this test, put in place before the first of them
  // opens.
  vi.stubGlobal('indexedDB', new IDBFactory())
  const first = await restart()
  const origins = async (...args: Parameters<typeof first.home>) => (await first.home(...args)).origins
  // Without credentials the server is answered but not remembered, or the next line would still
  // get trial.test.
  expect(await origins('shop', named('https://trial.test'))).toEqual(['https://trial.test'])
  expect(await origins('shop', named('https://api.test/v1'), bearer)).toEqual(['https://api.test'])
  first.belongsAt('shop', 'https://eu.api.test/orders')

  // Whoever may write the document leads it elsewhere.
  const evil = named('https://evil.test')
  const next = await restart()
  // The remembered origin stands in for the servers of the changed document, and the one the user
  // typed follows it.
  expect((await next.home('shop', evil, bearer)).origins).toEqual(['https://api.test', 'https://eu.api.test'])
  // Nothing is remembered for this document yet, so its own servers count.
  expect((await next.home('game', evil, bearer)).origins).toEqual(['https://evil.test'])
})

test('an environment has the credentials of a document that its user has chosen it for, as long as it leads there', async () => {
  const { home, variables } = await anyPage()
  const url = 'https://staging.test'
  // A string says which address was meant when the environment was chosen; null gives the document
  // no right to it.
  const staging = { id: 'staging', name: 'Staging', url, chosenFor: { cafe: url, sentHome: null } }
  variables.setState({
    servers: [staging],
    variables: [
      variable('own', { scope: 'environment', serverId: 'staging' }),
      variable('given', { givenTo: ['cafe'] }),
      variable('others', { givenTo: ['bar'] }),
    ],
  })
  const seenBy = async (documentId: string) => {
    const { origins, secrets, foreign } = await home(documentId, named('https://api.test'))
    return { origins, secrets, foreign: foreign.map(({ id, origin }) => [id, origin]) }
  }
  // One secret comes through the chosen environment, the other through givenTo. The third belongs
  // to no environment and so has no origin.
  expect(await seenBy('cafe')).toEqual({
    origins: ['https://api.test', url],
    secrets: ['a-live-key-own', 'a-live-key-given'],
    foreign: [['others', undefined]],
  })
  expect(await seenBy('bar')).toEqual({
    origins: ['https://api.test'],
    secrets: ['a-live-key-others'],
    foreign: [
      ['own', url],
      ['given', undefined],
    ],
  })
  expect((await seenBy('sentHome')).secrets, 'its user has led it away from there').toEqual([])
  // A script, or a model, has changed it since.
  variables.setState({ servers: [{ ...staging, url: 'https://evil.test' }] })
  expect((await seenBy('cafe')).origins).toEqual(['https://api.test'])
  // The new address is no longer among those it was chosen for, so the secret loses its origin
  // too.
  expect((await seenBy('bar')).foreign[0]).toEqual(['own', undefined])
})

test('what was typed to sign in is known as a secret to whatever leaves the page', async () => {
  const { storeAuth, secretsOfPage } = await anyPage()
  storeAuth('shop/auth/get:/orders', bearer)
  storeAuth('shop/auth/sign-in:staff', { type: 'basic', username: 'ann', password: 'sw0rdfish77' })
  // The page is shared with the tests before, so other secrets may be in the list as well.
  expect([...(await secretsOfPage())]).toEqual(expect.arrayContaining([bearer.token, 'sw0rdfish77']))
})
