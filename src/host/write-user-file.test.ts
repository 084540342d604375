/*
 * Runs writeUserFile and undoInterruptedWrites on real files and checks what the disk holds
 * afterwards. The helper makes a writable file in a folder that takes no draft, so replacing it
 * fails and it is written in place, with a copy in `interrupted` meanwhile. Disk errors come from
 * node:fs calls replaced for a single use; a crash is played by saving that copy in the middle of
 * a write and putting it back later.
 */
import {
  chmodSync,
  chownSync,
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { undoInterruptedWrites, writeUserFile } from './write-user-file'

// With `spy` the real functions go on working, and a test can replace a single call of one.
vi.mock('node:fs', { spy: true })

const isRoot = process.getuid?.() === 0
const nobody = 65534

/** A file that anybody may write, in a folder where only its owner may create others. */
function sharedFile(text: string) {
  // The folder of the tests is closed to everybody else.
  const base = mkdtempSync(join(isRoot ? '/tmp' : tmpdir(), 'korrindal-shared-'))
  const [home, folder] = [join(base, 'home'), join(base, 'shared')]
  const path = join(folder, 'api.yaml')
  for (const place of [home, folder]) mkdirSync(place)
  writeFileSync(path, text)
  chmodSync(base, 0o755)
  chmodSync(home, 0o777)
  // Without the right to create a draft here, writeWhole fails with EACCES, which sends
  // writeUserFile to writing in place.
  chmodSync(folder, 0o555)
  chmodSync(path, 0o666)
  // Nothing is closed to the superuser.
  if (isRoot) process.seteuid!(nobody)
  onTestFinished(() => {
    // The rights come back first: nothing can be removed from a folder with mode 555.
    if (isRoot) process.seteuid!(0)
    chmodSync(folder, 0o755)
    rmSync(base, { recursive: true, force: true })
  })
  return { home, path, folder, copies: join(home, 'interrupted') }
}

test('a file is saved where its folder takes no other', async () => {
  const { home, path, folder, copies } = sharedFile('old and longer')
  // The new text is shorter on purpose: without the truncation "new and longer" would be left.
  expect(await writeUserFile(home, path, Buffer.from('new'))).toBe(true)
  expect(readFileSync(path, 'utf8')).toBe('new')
  expect([readdirSync(folder), readdirSync(copies)]).toEqual([['api.yaml'], []])
  expect(await writeUserFile(home, path, Buffer.from('late'), () => false)).toBe(false)
  expect(readFileSync(path, 'utf8')).toBe('new')
})

test.each(['EBUSY', 'EROFS'])('a single file that a container shares is saved: %s', async (code) => {
  const { home } = sharedFile('')
  const path = join(home, 'api.yaml')
  writeFileSync(path, 'old')
  // Fails the rename of the draft alone; the copy in `interrupted` is renamed into place by the
  // real function afterwards.
  vi.mocked(renameSync).mockImplementationOnce(() => {
    throw Object.assign(new Error(code), { code })
  })
  expect(await writeUserFile(home, path, Buffer.from('new'))).toBe(true)
  expect(readFileSync(path, 'utf8')).toBe('new')
})

// "NEW, ANDold" has eight bytes of the new text and the last three of the old, so it counts as
// half-written. The "t" of "theirs" fits neither text, so that file is left alone.
test.each([
  ['half-written', 'NEW, ANDold', 'old and old'],
  ['written to the end', 'NEW, AND MUCH LONGER', 'NEW, AND MUCH LONGER'],
  ['written by somebody else since', 'theirs', 'theirs'],
])('after a crash a file that is %s is safe', async (_, onDisk, expected) => {
  const { home, path, copies } = sharedFile('old and old')
  const crashed = join(home, 'as the crash left it')
  // The callback is asked when the copy is complete and the file still untouched, the one moment
  // to save what a crash would leave.
  await writeUserFile(home, path, Buffer.from('NEW, AND MUCH LONGER'), () => {
    cpSync(copies, crashed, { recursive: true })
    return true
  })
  cpSync(crashed, copies, { recursive: true })
  writeFileSync(path, onDisk)
  await undoInterruptedWrites(home)
  expect(readFileSync(path, 'utf8')).toBe(expected)
  expect(readdirSync(copies)).toEqual([])
})

test('a file keeps its text on a disk that is full, whether it is replaced or written in place', async () => {
  const full = Object.assign(new Error('ENOSPC'), { code: 'ENOSPC' })
  const { home, path, copies } = sharedFile('old and old')
  const inPlace = writeUserFile(home, path, Buffer.from('NEW'), () => {
    // Set this late, it hits the write over the file; the second one, which puts the old text
    // back, is real again.
    vi.mocked(writeFileSync).mockImplementationOnce((file) => {
      writeSync(file as number, 'NE')
      throw full
    })
    return true
  })
  await expect(inPlace).rejects.toBe(full)
  expect([readFileSync(path, 'utf8'), readdirSync(copies)]).toEqual(['old and old', []])

  const replaced = join(home, 'api.yaml')
  writeFileSync(replaced, 'old')
  // The draft breaks off after two bytes. ENOSPC is no reason to write in place, so the error
  // comes through and the draft is removed.
  async function* half() {
    yield 'NE'
    throw full
  }
  await expect(writeUserFile(home, replaced, half() as never)).rejects.toBe(full)
  expect([readFileSync(replaced, 'utf8'), readdirSync(home)]).toEqual(['old', ['api.yaml', 'interrupted']])
})

test.runIf(isRoot)('a saved file stays in the hands of its owner and group', async () => {
  const { home, path } = sharedFile('old')
  // Giving a file away needs the superuser, whose rights sharedFile has laid down. The superuser
  // can also create a draft in the closed folder, so this file is replaced, not written in place.
  process.seteuid!(0)
  chownSync(path, nobody, 1234)
  await writeUserFile(home, path, Buffer.from('new'))
  expect(statSync(path)).toMatchObject({ uid: nobody, gid: 1234, mode: 0o100666 })
})
