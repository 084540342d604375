import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { folderOf } from '../record-place'
import { RecordFiles } from './record-files'

function open(home = mkdtempSync(join(tmpdir(), 'korrindal-records-'))) {
  onTestFinished(() => rmSync(home, { recursive: true, force: true }))
  const files = new RecordFiles(home)
  const read = async (kinds = ['request', 'draft'], document?: string) => {
    const { records, unread } = await files.read(kinds, document)
    return { unread, ...Object.fromEntries(records.map(({ key, value }) => [key, value])) }
  }
  const write = (values: Record<string, unknown>, revision = 'page.1') =>
    files.write(Object.entries(values).map(([key, value]) => ({ key, value, revision })))
  const paths = () =>
    readdirSync(join(home, 'records'), { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ parentPath, name }) => join(parentPath, name))
  return { home, files, read, write, paths }
}

test('records come back by document and kind, and nobody reads them on the disk', async () => {
  const { home, write, paths } = open()
  await write({ 'a/request/GET /pets': { token: 'hunter2' }, 'a/draft': 1, 'b/draft': 2, 'b/text/x': 'y' })
  await write({ 'a/request/GET /pets': { token: 'hunter3' }, 'b/draft': undefined, 'c/draft': undefined })
  const { read } = open(home)
  expect(await read()).toEqual({ unread: 0, 'a/request/GET /pets': { token: 'hunter3' }, 'a/draft': 1 })
  expect(await read(['text'], 'b')).toEqual({ unread: 0, 'b/text/x': 'y' })
  expect(
    paths()
      .map((path) => path + readFileSync(path, 'utf8'))
      .join(),
  ).not.toMatch(/hunter|pets/)
})

test('what was read ahead is never older than what was written since', async () => {
  const before = open()
  await before.write({ 'a/draft': 1, 'a/request/x': 1, 'a/request/y': 1, 'b/draft': 1, 'b/text/x': 1 })
  const { home, files, read, write, paths } = open(before.home)
  await files.readAhead('a')
  await write({ 'a/request/x': 2, 'b/draft': undefined })
  expect(await read()).toMatchObject({ 'a/request/x': 2, 'a/request/y': 1 })
  await files.readAhead('a')
  await files.remove('a')
  await write({ 'a/request/y': 3 })
  await files.takeBack('a')
  expect(await read()).toEqual({ unread: 0, 'a/draft': 1, 'a/request/x': 2, 'a/request/y': 3 })

  const other = open(home)
  await other.files.readAhead('a')
  for (const path of paths()) writeFileSync(path, '')
  expect(await other.read()).toEqual({ unread: 0, 'a/draft': 1, 'a/request/x': 2, 'a/request/y': 3 })
  expect(await other.read()).toEqual({ unread: 3 })
})

test('what can not be read is counted, and set aside when its place is needed', async () => {
  const { home, write, paths } = open()
  await write({ 'a/draft': 'old' })
  const [path] = paths()
  const sealed = readFileSync(path!, 'utf8')
  writeFileSync(path!, 'v1.other')

  const next = open(home)
  expect(await next.read()).toEqual({ unread: 1 })
  await next.write({ 'a/draft': 'new' })
  await next.write({ 'a/draft': 'newer' })
  expect(await next.read()).toEqual({ unread: 0, 'a/draft': 'newer' })
  const aside = next.paths().find((each) => each !== path)!
  expect(readFileSync(aside, 'utf8')).toBe('v1.other')

  // Nor is it gone when somebody removes what he can't see.
  writeFileSync(path!, 'v1.another')
  await open(home).write({ 'a/draft': undefined })
  expect(
    next
      .paths()
      .map((each) => readFileSync(each, 'utf8'))
      .sort(),
  ).toEqual(['v1.another', 'v1.other'])

  // The right key is back, and the record in its place.
  writeFileSync(path!, sealed)
  expect(await open(home).read()).toEqual({ unread: 0, 'a/draft': 'old' })
  rmSync(join(home, 'records'), { recursive: true })
  writeFileSync(join(home, 'records'), 'no folder')
  await expect(open(home).read(), 'a user who has nothing is another').rejects.toThrow('ENOTDIR')
})

test('what a browser has kept comes in once, and never over what another page has made', async () => {
  const { files, read, write } = open()
  await write({ 'a/draft': 'first', 'b/draft': 'first', 'c/draft': 'first' }, 'one.1')
  await write({ 'b/draft': 'elsewhere' }, 'two.1')
  await write({ 'c/draft': 'later' }, 'one.10')
  await write({ 'e/draft': 'newer' }, 'two.2')
  const kept = ['a/draft', 'b/draft', 'c/draft', 'd/draft'].map((key) => ({
    key,
    value: 'kept',
    revision: 'one.2',
    base: 'one.1',
  }))
  const neverSeenHere = { key: 'e/draft', value: 'kept', revision: 'three.1' }
  for (let run = 0; run < 2; run++) {
    expect(await files.bring(kept)).toEqual(['b/draft'])
    expect(await files.bring([neverSeenHere])).toEqual(['e/draft'])
  }
  expect(await read()).toEqual({
    unread: 0,
    'a/draft': 'kept',
    'b/draft': 'elsewhere',
    'c/draft': 'later',
    'd/draft': 'kept',
    'e/draft': 'newer',
  })
})

test('whatever is asked at once is done one after the other', async () => {
  const { home, files, read, write } = open()
  const long = 'x'.repeat(5_000_000)
  const asked = [write({ 'a/draft': long, 'b/draft': long }), read(), write({ 'a/draft': 'short' }), read()]
  const before = { unread: 0, 'a/draft': long, 'b/draft': long }
  const after = { ...before, 'a/draft': 'short' }
  expect(await Promise.all(asked)).toEqual([undefined, before, undefined, after])
  await Promise.all([files.remove('a'), write({ 'a/request/x': 'late' }), files.takeBack('a')])
  expect(await open(home).read()).toEqual({ ...after, 'a/request/x': 'late' })
})

test('what fails half-way changes nothing', async () => {
  const { read, write, paths } = open()
  await write({ 'a/draft': 'old' })
  const unwritable = {
    toJSON: () => {
      throw new Error('no')
    },
  }
  for (const change of ['new', undefined]) {
    await expect(write({ 'a/draft': change, 'b/draft': unwritable })).rejects.toThrow('no')
    expect(await read()).toEqual({ unread: 0, 'a/draft': 'old' })
  }
  expect(paths()).toHaveLength(1)
})

test('a removed document takes along what is still written for it, until it is taken back or forgotten', async () => {
  const { home, files, write, read, paths } = open()
  await write({ 'a/draft': 1, 'b/draft': 1, 'c/draft': 1 })
  for (const id of ['a', 'b', 'c', 'none', 'none']) await files.remove(id)
  await write({ 'a/request/x': 'late', 'a/draft': undefined, 'b/request/x': 'late' })
  expect(await read()).toEqual({ unread: 0 })
  await files.takeBack('a')
  await files.takeBack('unknown')
  expect(await read()).toEqual({ unread: 0, 'a/request/x': 'late' })
  await write({ 'a/request/x': 'typed on' })

  const told = vi.fn(async () => {})
  await files.forget('b', told)
  await write({ 'b/draft': 'anew' })
  const later = open(home)
  // What else belongs to them is found by their folders: these stay until that has gone.
  await expect(later.files.forget(undefined, () => Promise.reject(new Error('full')))).rejects.toThrow('full')
  await later.files.forget(undefined, told)
  expect(told.mock.calls).toEqual([[[folderOf('b')]], [[folderOf('c'), folderOf('none')].sort()]])
  expect(await later.read()).toEqual({ unread: 0, 'a/request/x': 'typed on', 'b/draft': 'anew' })
  expect(paths()).toHaveLength(2)
})

test('a document that was removed twice, or could not be taken back at once, comes back with all that it had', async () => {
  const { home, files, write, read } = open()
  await write({ 'a/draft': 1, 'a/request/x': 1 })
  await Promise.all([files.remove('a'), files.remove('a')])
  const inTheWay = join(home, 'records', folderOf('a'))
  writeFileSync(inTheWay, '')
  await expect(files.takeBack('a')).rejects.toThrow('ENOTDIR')
  rmSync(inTheWay)
  await files.takeBack('a')
  expect(await read()).toEqual({ unread: 0, 'a/draft': 1, 'a/request/x': 1 })
})
