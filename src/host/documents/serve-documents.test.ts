import { chmod, lstat, mkdir, readdir, readFile, rename, rm, stat, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { DiskChange } from '../../bridge/documents'
import { hostForTests } from '../test/host-for-tests'
import { serveDocuments } from './serve-documents'

function start(folder?: string) {
  const { host, ask, folder: home } = hostForTests(folder)
  serveDocuments(host)
  const changes: DiskChange[] = []
  let choice: string[] | null = null
  const proposals: unknown[] = []
  const window = host.connect((message) => {
    if ('event' in message && message.event === 'workspace:document-changed') {
      changes.push(message.payload as DiskChange)
    }
  })
  host.ask = async (_, question) => {
    proposals.push(question)
    return choice
  }
  return { host, ask, home, changes, window, proposals, choose: (paths: string[] | null) => (choice = paths) }
}
type App = ReturnType<typeof start>

async function openFile(app: App, name: string, text: string | Uint8Array) {
  const path = join(app.home, name)
  await writeFile(path, text)
  const { documents, failures } = await app.ask('workspace:open-paths', { paths: [path] })
  expect(failures).toEqual([])
  return documents![0]!
}
const settle = () => new Promise((resolve) => setTimeout(resolve, 450))

test.each([
  ['line ends and no last one', 'a: 1\r\nb: 2', 'a: 1\r\nb: 3'],
  ['a byte-order mark', '\uFEFFa: ü', '\uFEFFa: é'],
])('a save keeps %s', async (_, before, after) => {
  const app = start()
  const { id, path, value, hash } = await openFile(app, 'pets.yaml', before)
  expect(value).toBe(before.replace('\uFEFF', ''))
  await chmod(path!, 0o640)
  const answer = await app.ask('workspace:save-document', { id, value: after.replace('\uFEFF', ''), hash })
  expect(answer).toMatchObject({ success: true, document: { path, name: 'pets.yaml' } })
  expect(await readFile(path!, 'utf8')).toBe(after)
  expect((await stat(path!)).mode & 0o777).toBe(0o640)
  await settle()
  expect(app.changes).toEqual([])
})

test('a save goes through a link and leaves nothing beside the file', async () => {
  const app = start()
  await mkdir(join(app.home, 'real'))
  await writeFile(join(app.home, 'real/pets.yaml'), 'a: 1')
  const link = join(app.home, 'link.yaml')
  await symlink(join(app.home, 'real/pets.yaml'), link)
  const { documents } = await app.ask('workspace:open-paths', { paths: [link] })
  const { id, hash } = documents![0]!
  await app.ask('workspace:save-document', { id, value: 'a: 2', hash })
  expect((await lstat(link)).isSymbolicLink()).toBe(true)
  expect(await readFile(join(app.home, 'real/pets.yaml'), 'utf8')).toBe('a: 2')
  expect(await readdir(join(app.home, 'real'))).toEqual(['pets.yaml'])
})
