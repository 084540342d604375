// @vitest-environment jsdom
import { afterEach, expect, test } from 'vitest'
import {
  answerQuestion,
  canGoHome,
  useCredentialQuestions,
} from '../../documents/credentials/credential-questions'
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
  const chosen = chooseRunHost({ servers, paths } as never, {
    documentId: 'books',
    initialUrl: '',
    secrets: [],
  })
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

test('a run takes a sign-in only where its user has sent it, and may go to the document’s server instead', async () => {
  const document = { servers: [{ url: 'https://api.books.test' }] } as never
  const staging = 'https://staging.company.test'
  const run = async (initialUrl: string, chosen = initialUrl, answer?: 'send' | 'send home') => {
    const choice = chooseRunHost(document, { documentId: 'signed', initialUrl, secrets: ['a-live-key-1'] })
    useRunHostChooser.getState().finish(chosen)
    if (answer) {
      await expect.poll(() => useCredentialQuestions.getState()).toHaveLength(1)
      const [question] = useCredentialQuestions.getState()
      expect(canGoHome(question!.wish)).toBe(true)
      await answerQuestion(question!, answer)
    }
    return choice
  }
  expect(await run('https://api.books.test')).toBe('https://api.books.test')
  expect(await run(staging, staging, 'send home')).toBe('https://api.books.test')
  expect(await run(staging, staging, 'send')).toBe(staging)
  expect(await run(staging)).toBe(staging)
  // Who changes the address has chosen it.
  expect(await run(staging, 'https://typed.test')).toBe('https://typed.test')
})
