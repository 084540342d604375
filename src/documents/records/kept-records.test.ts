import { expect, test, vi } from 'vitest'
import { crashingDatabase } from '../test/crashing-database'

const databases = new Map<string, ReturnType<typeof crashingDatabase>>()
const storageOf = (name: string) => {
  const storage = databases.get(name) ?? crashingDatabase()
  databases.set(name, storage)
  return storage
}
const read = vi.fn()
const write = vi.fn()

vi.mock('../page-database', () => ({
  openPageDatabase(name: string) {
    const { database } = storageOf(name).connect()
    return {
      ...database,
      keys: async () => (await read(name)) ?? database.keys(),
      write: async (changes: Map<string, unknown>) => (await write(name)) ?? database.write(changes),
    }
  },
}))

test('nothing is read before what earlier versions have left is there, and who asks again finds it', async () => {
  const old = 'korrindal.documents.v1'
  const draft = { id: 'a', name: 'a', pieces: [{ key: 'x', length: 4 }], dirty: true }
  for (const [key, value] of Object.entries({ 'document/a': draft, 'piece/x': 'text' }))
    storageOf(old).entries.set(key, value)
  read.mockImplementation(async (name) => {
    if (name === old) throw new Error('The browser is busy.')
  })
  const { keptRecords } = await import('./kept-records')
  await expect(keptRecords.read(['draft'])).rejects.toThrow('busy')
  read.mockReset()
  write.mockImplementation(async (name) => {
    if (name === 'korrindal.records.v1') throw new Error('The disk is full.')
  })
  await expect(keptRecords.read(['draft'])).rejects.toThrow('full')
  write.mockReset()
  expect([...(await keptRecords.read(['draft', 'text'])).keys()].sort()).toEqual(['a/draft', 'a/text/x'])
  expect(storageOf(old).entries.size).toBe(0)
})

test('a form that was left half filled in begins with that', async () => {
  storageOf('korrindal.records.v1').entries.set('/form/new request', { name: 'typed' })
  await import('./document-records')
  const { formKeeper } = await import('../../platform/form-keeper')
  expect(await formKeeper.read('new request')).toEqual({ name: 'typed' })
})

test('the program does not quit over what can not be written, and a page that is only hidden says nothing', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { documentRecords } = await import('./document-records')
  const { writeEverything } = await import('../../platform/last-writes')
  write.mockRejectedValue(new Error('The disk is full.'))
  documentRecords.keep('a/quick/1', 'typed')
  await expect(writeEverything('quit')).rejects.toThrow('could not be saved. The disk is full.')
  await writeEverything('hidden')
  write.mockReset()
  await writeEverything('quit')
  expect(storageOf('korrindal.records.v1').entries.get('a/quick/1')).toBe('typed')
})
