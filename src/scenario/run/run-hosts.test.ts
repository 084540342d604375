// @vitest-environment jsdom
import { afterEach, expect, test } from 'vitest'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { useRunHostChooser } from './run-host-chooser'
import { chooseRunHost } from './run-hosts'

afterEach(() => useVariablesStore.setState({ servers: [] }))

test('a run goes to an environment or to any server that the document names, each of them once', async () => {
  const staging = { id: 'staging', name: 'Staging', url: 'https://a.example/v1' }
  useVariablesStore.setState({ servers: [staging] })
  const own = { url: 'https://b.example', description: 'Uploads' }
  const servers = [
    { url: 'https://a.example/{version}', variables: { version: { default: 'v1' } } },
    { url: 'https://{region}.example' },
  ]
  const paths = {
    '/a': { servers: [own], get: { servers: [{ url: 'https://a.example/v1' }, null] }, put: {} },
  }
  const chosen = chooseRunHost({ servers, paths } as never, { initialUrl: '' })
  expect(useRunHostChooser.getState().request?.options).toEqual([
    staging,
    { id: 'spec-server-0', name: 'Server 1', url: 'https://a.example/v1' },
    { id: 'spec-server-3', name: 'Uploads', url: 'https://b.example' },
  ])
  useRunHostChooser.getState().finish(own.url)
  expect(await chosen).toBe(own.url)
})

test('a second question answers the first with null', async () => {
  const { choose, finish } = useRunHostChooser.getState()
  const first = choose({ options: [], initialUrl: 'https://a.example' })
  const second = choose({ options: [], initialUrl: '' })
  expect(await first).toBeNull()
  finish('https://b.example')
  expect(await second).toBe('https://b.example')
  expect(useRunHostChooser.getState().request).toBeNull()
})
