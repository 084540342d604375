import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { publicSource } from '../../openapi/secrets/public-source'
import { isSecretFile } from '../../openapi/secrets/secret-file'
import { languageOf } from '../languages/languages'
import { sharedFolders } from '../program/links/paths'
import { projectFiles } from '../project-files'
import { isTestFile } from '../test-files'

/** Schemas also stand in data, and some programs have parts in languages that are not scanned. */
const isOther = /\.(?:graphql|groovy|json|kts?|prisma|scala|sql|toml|xml|ya?ml)$/
const isRead = (path: string) =>
  (languageOf(path) !== undefined || isOther.test(path)) && !isTestFile(path) && !isSecretFile(path)

const mostOfOne = 7000
const mostOfAll = 24_000
/** Tables with thousands of rows define nothing. */
const largest = 500_000

interface Found {
  path: string
  at: number
  text: string
  /** How surely it is a definition, and belongs to what stands before the name: `Role` in `Role.update`. */
  surely: number
}

/** `def update(`, `class Update`, `func (r *Role) Update(`, `public Role update(`, `update: (role) => {`, `Update:` in a YAML file */
const definitionOf = (name: string): RegExp =>
  new RegExp(
    [
      String.raw`^.*\b(?:class|const|def|enum|fn|func|function[ \t]*\*?|fun|interface|let|object|record|struct|trait|type|val|var)[ \t]+(?:\([^)\n]{0,200}\)[ \t]*)?${name}\b`,
      String.raw`^[ \t]+(?!(?:await|case|else|if|new|return|throw|yield)\b)(?:[\w<>[\],.?@]+[ \t]+){1,6}${name}(?:<[^>\n]*>)?(?:\([^;\n]*$|[ \t]*=(?!=))`,
      String.raw`^[ \t]*(?:(?:async|get|set|static)[ \t]+)*["']?${name}["']?[ \t]*(?::(?!:)|=(?![=>])|\([^;\n]*\{[ \t]*$)`,
    ].join('|'),
    'gm',
  )

/** What comes after one of these is defined there; `Vote:` alone may be anything. */
const isDeclared =
  /\b(?:class|def|enum|fn|func|function|fun|interface|object|record|struct|trait|type)[ \t]|^[^=]*\([^;]*$/

/**
 * The code of functions, types and schemas that somebody knows only by name, each after its place.
 *
 * @param names `get_table`, `Role.update`, `src/app.ts`
 * @param near the file that names them: of several, those nearest to it are meant
 */
export async function codeByName(root: string, names: readonly string[], near: string): Promise<string> {
  const { paths } = await projectFiles(root, isRead)
  const files: string[] = []
  const wanted = names.flatMap((one) => {
    if (paths.includes(one)) return []
    const [name, ...owners] = (one.match(/\w+/g) ?? []).toReversed()
    return name ? [{ name, owners, definition: definitionOf(name), found: [] as Found[] }] : []
  })
  for (const path of paths) {
    const text = await readFile(join(root, path), 'utf8').catch(() => '')
    if (text.length > largest) continue
    // Somebody may ask for a whole file.
    if (names.includes(path)) files.push(`--- ${path} ---\n${publicSource(text, path).slice(0, mostOfOne)}`)
    for (const { name, owners, definition, found } of wanted) {
      if (!text.includes(name)) continue
      for (const { 0: start, index: at } of text.matchAll(definition)) {
        const line = text.slice(at).split('\n', 1)[0]!
        // `const orders = require('./orders')` only leads on.
        if (/^\s*import\b|\brequire\(/.test(line)) continue
        const before = text.slice(0, at + start.length)
        const owned = owners.reduce((sum, owner) => sum + ownedBy(owner, path, before), 0)
        found.push({ path, at, text, surely: owned + (isDeclared.test(start) ? 1.5 : 0) })
      }
    }
  }
  let left = mostOfAll
  const shown = wanted.flatMap(({ name, found }) => {
    const rank = ({ path, surely }: Found) => surely * 100 + sharedFolders(path, near)
    const [best] = found.toSorted((one, other) => rank(other) - rank(one))
    if (!best) return [`--- ${name} is not defined here ---`]
    const first = withoutSecretsOf(best)
    return [`--- ${first.path} ---\n${[blockAt(first), ...madeOf(name, first)].join('\n\n')}`]
  })
  const fitting = [...new Set([...files, ...shown])].filter((text) => {
    left -= text.length
    return left > 0
  })
  return fitting.join('\n\n')
}

/** Settings hold secrets that only the name of their file tells from other words; each line keeps its number. */
function withoutSecretsOf(found: Found): Found {
  const above = found.text.slice(0, found.at).split('\n').length - 1
  const text = publicSource(found.text, found.path)
  const at = text.split('\n').slice(0, above).join('\n').length + Math.min(above, 1)
  return { ...found, text, at }
}

const plain = (text: string) => text.replace(/[^a-z\d]/gi, '').toLowerCase()

/** `class Role {` stands above, `func (r *Role)` beside, or at least the file is called so. */
function ownedBy(owner: string, path: string, before: string): number {
  const holder = new RegExp(
    String.raw`(?:\b(?:class|impl|interface|object|record|struct|trait)[ \t]+|\(\w+ \*?)${owner}\b`,
  )
  return holder.test(before) ? 2 : plain(path).includes(plain(owner)) ? 1 : 0
}

/** `const Event = model('Event', eventSchema)` alone says nothing: the values of its file that it is made of do. */
function madeOf(name: string, { path, at, text }: Found): string[] {
  const [line = ''] = text.slice(at).split('\n', 1)
  if (!/=.*\)[ \t]*;?[ \t]*$/.test(line)) return []
  const others = new Set(line.match(/\b[a-z]\w{3,}\b/g)?.filter((one) => one !== name))
  return [...others].flatMap((one) => {
    const definition = new RegExp(
      String.raw`^.*\b(?:const|let|var|val)[ \t]+${one}\b[^\n]*[{([][ \t]*$`,
      'm',
    ).exec(text)
    return definition ? [blockAt({ path, at: definition.index, text, surely: 0 })] : []
  })
}

/** From the marks above a definition to where what stands deeper than it ends. */
function blockAt({ text, at }: Found): string {
  const lines = text.slice(at).split('\n')
  const depthOf = (line: string) => line.search(/\S/)
  const depth = depthOf(lines[0]!)
  let end = 1
  for (; end < lines.length; end++) {
    const line = lines[end]!
    const isCloser = depthOf(line) === depth && /^\s*[)}\]]/.test(line)
    // In C#, the bracket that opens has a line of its own.
    const isOpener = depthOf(line) === depth && /^\s*\{\s*$/.test(line)
    if (depthOf(line) >= 0 && depthOf(line) <= depth && !isCloser && !isOpener) break
    // `) -> Role:` begins what follows.
    if (isCloser && !/[{:(=>]\s*$/.test(line)) {
      end++
      break
    }
  }
  const above = text.slice(0, at).split('\n').slice(0, -1)
  let from = above.length
  while (from > 0 && /^\s*(?:@|#?\[)/.test(above[from - 1]!)) from--
  return [...above.slice(from), ...lines.slice(0, end)].join('\n').trimEnd().slice(0, mostOfOne)
}
