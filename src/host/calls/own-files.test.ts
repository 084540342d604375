/*
 * Checks the life of the files that `withOwnFiles` writes: shared while they exist, removed on
 * exit, written anew when gone or failed.
 */
import { existsSync, readFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import type { OwnFile } from '../../request/model/sending/operation-call'
import { withOwnFiles } from './own-files'

test('a file that stands for one of its kind is written once, goes with the program, and comes again where it is needed', async () => {
  const once = vi.spyOn(process, 'once')
  const body = () => withOwnFiles({ name: 'Rex', photos: [{ __file: true, contentType: 'text/csv' }] })
  const fileIn = async () => ((await body()) as { photos: OwnFile[] }).photos[0]!
  // Both calls start before either has written, so the second must find the pending promise of the
  // first.
  const [first, second] = await Promise.all([fileIn(), fileIn()])
  expect([second.path, readFileSync(first.path, 'utf8')]).toEqual([
    first.path,
    expect.stringContaining('Luna'),
  ])
  // Runs the exit handlers by hand, which removes the folder while the process lives on.
  for (const [event, end] of once.mock.calls) if (event === 'exit') (end as () => void)()
  expect(existsSync(first.path)).toBe(false)
  expect(readFileSync((await fileIn()).path, 'utf8')).toContain('Luna')
  expect(await body()).toMatchObject({ name: 'Rex' })
})

test('a file that could not be written once is written the next time', async () => {
  const body = { __file: true, contentType: 'image/gif' }
  // The temporary folder is looked up at each write, so this makes `mkdtemp` fail; the rejected
  // promise must not stay remembered.
  vi.stubEnv('TMPDIR', '/nowhere')
  await expect(withOwnFiles(body)).rejects.toThrow('ENOENT')
  vi.unstubAllEnvs()
  expect(readFileSync(((await withOwnFiles(body)) as OwnFile).path)).not.toHaveLength(0)
})
