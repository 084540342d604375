// What every command needs first. Only Node's own modules: this runs before there are any packages.
import './node-version.mjs'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { installPackages, needRoom } from './install-packages.mjs'
import { claimFolder } from './one-owner.mjs'

export const root = resolve(import.meta.dirname, '..')

const withoutTests = ' without tests'

/** The script behind a package's command, so that no shell and no PATH is needed to run it. */
export const tool = (name, command) => join(root, 'node_modules', name, 'bin', command)

/**
 * Installs the packages of the lock file, once per lock file. Tests and benches need twice as many as the program
 * itself: `forTests` brings those too, and they stay.
 */
export async function prepare({ forTests = false } = {}) {
  const wanted = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex')
  const packages = join(root, 'node_modules')
  const stamp = join(packages, '.korrindal-installed')
  const installed = () => (existsSync(stamp) ? readFileSync(stamp, 'utf8') : '')
  const isReady = () => installed() === wanted || (!forTests && installed() === wanted + withoutTests)
  if (isReady()) return
  await alone(async () => {
    if (isReady()) return
    const before = installed()
    // Without a stamp it is what an interrupted installation left behind, or what a full disk made of it.
    if (!before) rmSync(packages, { recursive: true, force: true })
    const isSmall = !forTests && (!before || before.endsWith(withoutTests))
    // Only whoever starts from nothing needs all the room; a later change of packages adds what is missing.
    if (!before) needRoom(root, isSmall ? 800 : 1600)
    rmSync(stamp, { force: true })
    await installPackages(root, { isFresh: !before, isSmall })
    writeFileSync(stamp, wanted + (isSmall ? withoutTests : ''))
  })
}

/** Does what changes this folder while nobody else does; a second start waits for the first. */
export async function alone(job) {
  let finish = () => {}
  const finished = new Promise((resolve) => {
    finish = () => resolve('')
  })
  while (true) {
    const notice = setTimeout(
      () => console.log('Another start is installing or building here. Waiting for it…'),
      1000,
    )
    const claim = await claimFolder(join(root, 'build'), () => finished, { patience: 0 }).catch((error) => {
      console.error(
        `Korrindal can't write in ${root}, where it installs and builds itself (${error.code}). Copy it to a folder of yours and start it there.`,
      )
      process.exit(1)
    })
    clearTimeout(notice)
    if (!claim.first) continue
    try {
      return await job()
    } finally {
      claim.release()
      finish()
    }
  }
}
