// Packs the program into one archive for machines with Node.js and a browser, build/korrindal-….tgz:
//   node scripts/release.mjs
// With a key it is also an update, signed, with the feed's entry beside it:
//   node scripts/release.mjs <private key file> <folder of the feed> [stable|beta] [file with release notes]
// Make a key with: openssl genpkey -algorithm ed25519 -out key.pem
import { execFileSync } from 'node:child_process'
import { createHash, sign } from 'node:crypto'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { build } from './build.mjs'
import { installTo } from './install.mjs'
import { prepare, root } from './setup.mjs'
import { tar } from './tar.mjs'

/** Packs an installed program; its folder's name is what unpacking makes. Answers the archive's name. */
export function pack(program, version, folder) {
  const file = `korrindal-${version}.tgz`
  mkdirSync(folder, { recursive: true })
  execFileSync(tar, ['-czf', join(folder, file), '-C', dirname(program), basename(program)])
  return file
}

/** `program` is an installed program's folder, `feed` the folder that the feed's address serves. */
export function release({ program, feed, version, key, channel = 'stable', notes = '' }) {
  const file = pack(program, version, feed)
  const content = readFileSync(join(feed, file))
  const sha512 = createHash('sha512').update(content).digest('hex')
  const signature = sign(null, Buffer.from(`korrindal ${version} ${sha512}`), key).toString('base64')
  const entry = { version, notes, file, size: content.length, sha512, signature }
  writeFileSync(join(feed, `${channel}.json`), `${JSON.stringify(entry, null, 2)}\n`)
  return entry
}

if (import.meta.url === pathToFileURL(process.argv[1]).href) {
  const [keyFile, feed = join(root, 'build'), channel, notesFile] = process.argv.slice(2)
  if (keyFile && process.argv.length < 4) throw new Error('Name the folder of the feed after the key.')
  await prepare()
  execFileSync(process.execPath, [join(root, 'scripts/check-translations.mjs'), '--release'], {
    stdio: 'inherit',
  })
  await build()
  const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'))
  const folder = mkdtempSync(join(tmpdir(), 'korrindal-release-'))
  try {
    const program = join(folder, 'korrindal')
    installTo(program, { everywhere: true })
    if (keyFile) {
      const notes = notesFile ? readFileSync(notesFile, 'utf8') : ''
      release({ program, feed, version, key: readFileSync(keyFile, 'utf8'), channel, notes })
    } else pack(program, version, feed)
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
  console.log(`korrindal-${version}.tgz is ready in ${feed}. Unpack it and start it with: node korrindal`)
}
