// The program as people install it: it needs Node.js and a browser, and nothing else around it.
import { execFileSync } from 'node:child_process'
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { unbundled } from './build.mjs'
import { npm } from './install-packages.mjs'
import { root } from './setup.mjs'
import { tar } from './tar.mjs'

const readJson = (path) => JSON.parse(readFileSync(join(root, path), 'utf8'))

/**
 * Puts the built program into a folder that needs no other. With `everywhere`, native packages come for all systems;
 * else for this one alone. Each version has a folder of its own, so that an update touches none that is in use.
 */
export function installTo(installation, { everywhere = false } = {}) {
  const { packages } = readJson('package-lock.json')
  const { name, version, engines } = readJson('package.json')
  const folder = join(installation, 'versions', version)
  for (const part of readdirSync(join(root, 'build'), { withFileTypes: true })) {
    if (part.isDirectory())
      cpSync(join(root, 'build', part.name), join(folder, part.name), { recursive: true })
  }
  for (const name of unbundled) {
    const { dependencies, optionalDependencies } = packages[`node_modules/${name}`]
    for (const part of [name, ...Object.keys({ ...dependencies, ...optionalDependencies })]) {
      const place = `node_modules/${part}`
      if (existsSync(join(root, place))) cpSync(join(root, place), join(folder, place), { recursive: true })
      else if (everywhere) download(part, packages[place], join(folder, place))
    }
  }
  writeFileSync(join(folder, 'LICENSES.txt'), licences(packages))
  writeFileSync(join(installation, 'versions', 'current'), version)
  const about = { name, version, private: true, type: 'module', main: 'start.mjs', engines }
  writeFileSync(join(installation, 'package.json'), `${JSON.stringify(about, null, 2)}\n`)
  cpSync(join(import.meta.dirname, 'installed-start.mjs'), join(installation, 'start.mjs'))
  cpSync(join(import.meta.dirname, 'installed-agents.mjs'), join(installation, 'agents.mjs'))
  cpSync(join(import.meta.dirname, 'node-version.mjs'), join(installation, 'node-version.mjs'))
  writeFileSync(join(installation, 'README.txt'), readme(version))
}

/** For whoever has unpacked the archive and nothing else. */
const readme = (version) => `Korrindal ${version}

Start it from a command line in this folder:

  node .

It needs Node.js 20.19 or newer (https://nodejs.org) and Chromium, Chrome, Edge or Brave, which shows the window.
Your work lies elsewhere: this folder can be moved, or replaced by a newer one.

On a Mac unpack the archive in a terminal (tar -xzf korrindal-${version}.tgz). What the Finder unpacks may not start other
programs until you allow it: xattr -dr com.apple.quarantine .
`

/** A package for another system, if it is the one that the lock file knows. */
function download(name, { version, integrity }, folder) {
  mkdirSync(folder, { recursive: true })
  const [program, ...args] = [...npm, 'pack', `${name}@${version}`, '--json']
  const [packed] = JSON.parse(
    execFileSync(program, args, { cwd: folder, encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] }),
  )
  if (packed.integrity !== integrity) throw new Error(`${name} is not the package of the lock file.`)
  const file = join(folder, packed.filename)
  execFileSync(tar, ['-xzf', file, '-C', folder, '--strip-components=1'])
  rmSync(file)
}

/** What the authors of all packages in the program want to be said, in their own words. */
function licences(packages) {
  const parts = Object.entries(packages).flatMap(([place, { version, license, dev, link }]) => {
    const folder = join(root, place)
    const isOurs = link || !place.startsWith('node_modules/')
    if (isOurs || dev || !existsSync(folder)) return []
    const texts = readdirSync(folder, { withFileTypes: true })
      .filter((entry) => entry.isFile() && /^(licen[cs]e|copying|notice)/i.test(entry.name))
      .map(({ name }) => readFileSync(join(folder, name), 'utf8').trim())
    const name = place.slice(place.lastIndexOf('node_modules/') + 'node_modules/'.length)
    return [[`${name} ${version} (${license ?? 'see below'})`, ...texts].join('\n\n')]
  })
  return `Korrindal contains these packages.\n\n${parts.join(`\n\n${'-'.repeat(80)}\n\n`)}\n`
}
