/*
 * Checks listing and creating folders against a real disk, with the home folder moved into the
 * test host's own folder. The first test covers what a listing shows, hides and offers as places;
 * the second covers which names are refused and how disk errors are worded. Both go through the
 * host's channels, as a file chooser does.
 */
import { chmod, mkdir, symlink, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { serveFolders } from './serve-folders'
import { hostForTests } from './test/host-for-tests'

function start() {
  const { host, ask, folder } = hostForTests()
  serveFolders(host)
  // On POSIX systems `homedir()` reads HOME at each call, so setting it after the service is
  // registered is early enough.
  vi.stubEnv('HOME', folder)
  onTestFinished(() => void vi.unstubAllEnvs())
  const list = (path?: string) => ask('shell:list-folder', path === undefined ? {} : { path })
  return { ask, folder, list }
}

test('a folder shows what can be opened in it, and the way up and home', async () => {
  const { folder, list } = start()
  await mkdir(join(folder, 'Documents/.git'), { recursive: true })
  // A file, so it must be missing from the places below although its name is one of the known
  // ones.
  await writeFile(join(folder, 'Downloads'), 'a file of that name')
  await writeFile(join(folder, 'Documents/pets.yaml'), 'pets')
  await writeFile(join(folder, 'Documents/.hidden'), '')
  // Its target does not exist, so `stat` fails and the entry is dropped. The link below leads to a
  // folder and is listed as one.
  await symlink(join(folder, 'gone'), join(folder, 'Documents/broken'))
  await symlink(folder, join(folder, 'Documents/link'))

  const home = (await list()).listing!
  expect([home.path, home.parent]).toEqual([homedir(), dirname(folder)])
  expect(home.places.map(({ path }) => path)).toEqual([folder, join(folder, 'Documents'), '/'])
  expect(home.places[0]!.name).toBe(basename(folder))
  // Made after the first listing: it shows up because answers about places are not kept once they
  // are given.
  await mkdir(join(folder, 'Projects'))
  expect(
    (await list()).listing!.places.map(({ name }) => name),
    'there since',
  ).toContain('Projects')

  // The detour through `..` is resolved, so the answer carries the plain path.
  const { listing } = await list(join(folder, 'Documents/../Documents'))
  expect(listing).toMatchObject({ path: join(folder, 'Documents'), parent: folder })
  expect(listing!.entries.map((entry) => [entry.name, entry.folder]).sort()).toEqual([
    ['link', true],
    ['pets.yaml', false],
  ])
  const file = listing!.entries.find(({ name }) => name === 'pets.yaml')!
  expect(file).toMatchObject({ path: join(folder, 'Documents/pets.yaml'), sizeBytes: 4 })
  expect(Math.abs(file.modifiedAt - Date.now())).toBeLessThan(60_000)
  expect((await list('/')).listing!.parent).toBe(null)
})

test('a new folder is made in the one that is shown, and nowhere else', async () => {
  const { ask, folder, list } = start()
  const make = (name: string) => ask('shell:create-folder', { parent: join(folder, 'api'), name })
  // `api` is not there yet, and a missing parent is reported rather than created along the way.
  expect(await make('first')).toMatchObject({ error: 'This folder does not exist.', code: 'ENOENT' })
  await mkdir(join(folder, 'api'))
  // The blank names fail on `trim`, the ones with a slash because their `basename` is shorter, and
  // `..` needs a check of its own.
  for (const name of ['', '  ', '..', '../out', 'a/b', '/tmp/x'])
    expect(await make(name), name).toMatchObject({
      success: false,
      error: expect.stringContaining('slashes'),
    })
  expect(await make('first')).toEqual({ success: true, path: join(folder, 'api/first') })
  expect(await make('first')).toMatchObject({ error: 'There is already something of that name.' })
  expect((await list(join(folder, 'api'))).listing!.entries).toMatchObject([{ name: 'first', folder: true }])

  await writeFile(join(folder, 'file'), '')
  expect(await list(join(folder, 'file'))).toMatchObject({ error: 'This is a file, not a folder.' })
  // Root reads a folder whatever its mode bits say, so the rest would fail for that user.
  if (process.getuid?.() === 0) return
  await chmod(join(folder, 'api'), 0)
  expect(await list(join(folder, 'api'))).toMatchObject({ error: expect.stringContaining('permission') })
  // Without its permissions back, the folder's content could not be removed by an ordinary user.
  await chmod(join(folder, 'api'), 0o700)
})
