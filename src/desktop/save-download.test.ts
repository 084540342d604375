import { existsSync, linkSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { hostForTests } from '../host/test/host-for-tests'
import { saveDownload } from './save-download'

test('a file that can not be saved is kept until its user has found a better place', async () => {
  const { host, folder } = hostForTests()
  const [download, taken, free] = ['download', 'taken', 'report.html'].map((name) => join(folder, name))
  writeFileSync(download!, 'content')
  mkdirSync(taken!)
  const send = vi.fn()
  host.connect(send)
  const ask = vi
    .spyOn(host, 'ask')
    .mockResolvedValueOnce([taken!])
    .mockImplementationOnce(async (_, question) => {
      expect(question).toMatchObject({ kind: 'confirm', title: 'hostQuestions.notSaved.title' })
      expect(existsSync(download!)).toBe(true)
      return []
    })
    .mockResolvedValueOnce([free!])
  await saveDownload(host, download!, 'report.html')
  expect(ask).toHaveBeenCalledTimes(3)
  expect(readFileSync(free!, 'utf8')).toBe('content')
  expect(existsSync(download!)).toBe(false)
  expect(send).toHaveBeenCalledExactlyOnceWith({ event: 'shell:saved', payload: { path: free } })
})

test('an older file is replaced once the new one is whole: a full disk would cost both', async () => {
  const { host, folder } = hostForTests()
  const [download, older, witness] = ['download', 'older', 'witness'].map((name) => join(folder, name))
  writeFileSync(download!, 'new')
  writeFileSync(older!, 'old')
  linkSync(older!, witness!)
  host.connect(() => {})
  vi.spyOn(host, 'ask').mockResolvedValueOnce([older!])
  await saveDownload(host, download!, 'report.html')
  expect([older, witness].map((path) => readFileSync(path!, 'utf8'))).toEqual(['new', 'old'])
})

test('whoever gives no place for a file wants none', async () => {
  const { host, folder } = hostForTests()
  const download = join(folder, 'download')
  writeFileSync(download, 'content')
  host.connect(() => {})
  const ask = vi.spyOn(host, 'ask').mockResolvedValueOnce(null).mockRejectedValue('asked again')
  await saveDownload(host, download, 'report.html')
  expect(ask).toHaveBeenCalledOnce()
  expect(existsSync(download)).toBe(false)
})
