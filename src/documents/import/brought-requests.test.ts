// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { openDebugSession } from '../../debugger/session/open-debug-session'
import { convertSource } from '../../openapi/import/convert-source'
import { parseSpecCached } from '../../openapi/parse-spec'
import { addEnvironment } from '../environment/change-variables'
import { chooseForAll } from '../environment/choose-environment'
import { useDocumentStore } from '../use-document-store'
import { useVariablesStore } from '../variables/variables-store'
import { readyBeside } from './keep-beside'
import { nameServer } from './name-server'

test('requests that were brought are all there, and move with an environment unless their server is their own', async () => {
  const commands = `curl https://mail.test/send
curl https://a.test/pets
curl 'https://a.test/pets?page=2'
curl https://a.test/shops
`
  const { document, beside } = convertSource('curl', commands)
  const keep = await readyBeside(document, beside)
  keep('shop')
  const opened = (path: string) => openDebugSession({ documentId: 'shop', path, method: 'get' }, document)!
  expect(['/pets', '/shops'].map((path) => opened(path).namedRequests().length)).toEqual([2, 0])
  const addresses = () => ['/pets', '/send'].map((path) => opened(path).store.getState().url)
  expect(addresses()).toEqual(['https://a.test/pets', 'https://mail.test/send'])
  chooseForAll(addEnvironment({ name: 'Local', url: 'http://localhost:3000' }))
  expect(addresses()).toEqual(['http://localhost:3000/pets', 'https://mail.test/send'])
})

test('the address of an environment names the server of a new document, and changes no file', () => {
  const value = `openapi: 3.2.0
servers: [{url: '{api}', variables: {api: {default: 'http://localhost'}}}]
paths: {}
`
  const id = addEnvironment({ name: 'Live', url: '' })
  const variable = { id: 'api', name: 'api', scope: 'environment', enabled: true, serverId: id } as const
  useVariablesStore.setState({
    variables: [
      { ...variable, value: 'https://live.test' },
      { ...variable, value: 'https://staging.test', serverId: addEnvironment({ name: 'Staging' }) },
      { ...variable, value: 'https://old.test', enabled: false },
      { ...variable, value: 'https://hidden.test', secret: true },
    ],
  })
  const named = (path: string | null) => {
    const shop = { id: 'shop', name: 'Shop', value, path, hash: null, dirty: false, closed: false }
    useDocumentStore.setState({ documents: [shop], activeId: 'shop' })
    nameServer(id)
    const document = parseSpecCached(useDocumentStore.getState().documents[0]!.value)
    return (document as typeof given).servers[0]!.variables.api.default
  }
  const given = { servers: [{ variables: { api: { default: '' } } }] }
  expect([named(null), named('/shop.yaml')]).toEqual(['https://live.test', 'http://localhost'])
})
