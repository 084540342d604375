// @vitest-environment jsdom
import { expect, it, vi } from 'vitest'
import type { Task } from '../../openapi/import/warnings'
import { useDocumentStore } from '../use-document-store'
import { importFiles } from './import-files'

const text = 'Define these variables in an environment before you send requests'
const tasks: Task[] = [{ text, names: ['baseUrl', 'password', 'season'] }]

// Replaces the conversion alone; importFiles still needs the module's real ImportSpecError. Vitest
// hoists this call above the constants, which works because tasks is read only when convertImport
// runs.
vi.mock('./convert-import', async (original) => ({
  ...(await original<object>()),
  convertImport: async () => ({
    name: 'Shop.yaml',
    value: 'openapi: 3.2.0',
    warnings: [],
    converted: { document: {}, beside: { requests: [], variables: [], warnings: [], tasks } },
  }),
}))

it('asks for no variable that an environment beside the collection brings', async () => {
  // Reports success but adds no document, so "Shop.yaml" is still free for the second import and
  // gets no number.
  const importText = vi.fn(async () => ({ ok: true as const, documentId: 'shop' }))
  useDocumentStore.setState({ importText })
  const schema = 'https://schema.getpostman.com/json/collection/v2.1.0/collection.json'
  const collection = new File([JSON.stringify({ info: { name: 'Shop', schema }, item: [] })], 'shop.json')
  // Only enabled variables count as given. "season" is left out on purpose, to remain as the one
  // to ask for.
  const values = ['baseUrl', 'password'].map((key) => ({ key, value: 'x', enabled: true }))
  const environment = new File(
    [JSON.stringify({ name: 'Local', _postman_variable_scope: 'environment', values })],
    'local.json',
  )

  expect((await importFiles([collection])).warnings).toEqual([`${text}: baseUrl, password, season.`])
  const { warnings, failures } = await importFiles([collection, environment])
  expect(failures).toEqual([])
  // The environment comes last and still counts, as tasks are settled after all files. With two
  // files, the warning names its document.
  expect(warnings).toEqual([`Shop.yaml: ${text}: season.`])
})
