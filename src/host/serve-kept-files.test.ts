import { mkdir, readdir, readFile, stat, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { serveKeptFiles } from './serve-kept-files'
import { hostForTests } from './test/host-for-tests'

test('a file that was chosen elsewhere is there until the program ends, and none of the last time', async () => {
  const { host, ask, folder } = hostForTests()
  const place = join(folder, 'chosen-files')
  await mkdir(place)
  for (let left = 0; left < 200; left++) await writeFile(join(place, `left ${left}`), 'old')
  serveKeptFiles(host)
  const keep = async (name: string, text: string) => {
    const answer = await ask('shell:keep-file', { name, data: Buffer.from(text).toString('base64') })
    return answer.success ? answer.path : answer.error
  }
  // At once, while those of the last time are still on their way out.
  const paths = await Promise.all([keep('../a/b.txt', 'one'), keep('b.txt', 'two'), keep('b.txt', 'three')])
  expect(paths.map((path) => path.slice(dirname(path).length + 1))).toEqual(['.._a_b.txt', 'b.txt', 'b.txt'])
  expect(await Promise.all(paths.map((path) => readFile(path, 'utf8')))).toEqual(['one', 'two', 'three'])
  expect((await stat(paths[0]!)).mode & 0o777).toBe(0o600)
  expect(await readdir(place)).toHaveLength(3)
  await host.shutdown()
  await expect(stat(place)).rejects.toThrow('ENOENT')
})
