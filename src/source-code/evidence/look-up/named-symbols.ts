import { onceIn } from '../../../base/once-in'
import { singularOf } from '../../frameworks/plural'
import { languageOf } from '../../languages/languages'
import { sharedFolders } from '../../program/links/paths'
import { prepareFor, readOutline } from '../../read-source'
import { parse } from '../../syntax'
import { isTestFile } from '../../test-files'
import { definesIn } from './defining-lines'
import { leadsTo } from './imported-paths'
import { isDocumentation, type ProjectText } from './project-text'
import type { Range } from './shortened'
import { type SourceSymbol, symbolsOf } from './source-symbols'

export interface Found extends Range {
  symbol: SourceSymbol
}

interface Binding {
  local: string
  imported: string
  specifier: string
}

const largest = 500_000
const longestOfFile = 20_000
/** Of the files that may define a name, the likeliest are read, in all so many characters. */
const mostParsed = 1_000_000
const mostTypes = 3
const mostBases = 12
const longestLine = 300
const longestBlock = 2000

/** How much somebody who names it wants to see it. */
const worth: Record<SourceSymbol['sort'], number> = {
  type: 5,
  function: 5,
  value: 4,
  part: 2.5,
  space: 1.5,
  local: 1,
}
/** It only leads on: `const orders = require('./orders')` */
const isLink = /^\S+\s*=\s*(?:await )?(?:require|import)\(|\bget_model\(/
/** What tools made, or what says how a database came to be, stands behind what people wrote. */
const isAside =
  /(?:^|\/)(?:migrations?|generated|gen|mocks?|stubs?|examples?|samples?|scripts)\/|\.pb\.|_pb2?\./i

/** Tables with thousands of rows define nothing, nor does what tools have put into one line. */
const isReadable = (text: string) =>
  text.length <= largest && text.split('\n').every((line) => line.length <= longestOfFile)

const plain = (text: string) => text.replace(/[^a-z\d]/gi, '').toLowerCase()

/** Finds what a project calls by a name. */
export class NamedSymbols {
  readonly #symbols = new Map<string, readonly SourceSymbol[]>()
  readonly #bindings = new Map<string, readonly Binding[]>()
  #types: ReadonlyMap<string, string[]> | undefined
  readonly #bases = new Map<string, ReadonlySet<string>>()

  private constructor(readonly files: ProjectText) {}

  static async in(files: ProjectText): Promise<NamedSymbols> {
    await prepareFor(files.paths)
    return new NamedSymbols(files)
  }

  /** All that a file gives names to; files of languages that we don't read have none. */
  symbols(path: string): readonly SourceSymbol[] {
    return onceIn(this.#symbols, path, () => {
      const language = languageOf(path)
      const text = this.files.text(path)
      if (!language || !isReadable(text)) return []
      try {
        return symbolsOf(parse(language.grammar, language.prepare?.(text) ?? text))
      } catch {
        return [] // The parser gave up.
      }
    })
  }

  bindings(path: string): readonly Binding[] {
    return onceIn(this.#bindings, path, () => {
      const text = this.files.text(path)
      try {
        return isReadable(text) ? (readOutline(path, text)?.bindings ?? []) : []
      } catch {
        return []
      }
    })
  }

  /**
   * What goes by this name, the likeliest first.
   *
   * @param owners what stands before it, the nearest first: of `models.Role.update`, `Role` and `models`
   * @param from the file that names it
   */
  find(name: string, owners: readonly string[], from: string): Found[] {
    const ranked = this.#defining(name, owners, from).flatMap((path) =>
      this.#in(path, name).map((symbol) => {
        const { line, lastLine } = symbol
        return { path, line, lastLine, symbol, rank: 0 }
      }),
    )
    for (const one of ranked) one.rank = this.#rank(one, name, owners, from)
    return ranked.filter(({ rank }) => rank > 0).toSorted((one, other) => other.rank - one.rank)
  }

  /** The type of this name, or the schema, that is nearest to where it is named. */
  type(name: string, from: string): Found | undefined {
    this.#types ??= typesIn(this.files)
    const paths = (this.#types.get(name) ?? []).toSorted(
      (one, other) => this.#nearness(other, name, from) - this.#nearness(one, name, from),
    )
    for (const path of paths.slice(0, mostTypes)) {
      const symbol = this.#in(path, name).find(isGeneral)
      if (symbol) return { path, line: symbol.line, lastLine: symbol.lastLine, symbol }
    }
    return undefined
  }

  /** `siteconfiguration` may stand for a `SiteConfiguration`. */
  typeLike(name: string, from: string): Found | undefined {
    this.#types ??= typesIn(this.files)
    const wanted = plain(name)
    const other = [...this.#types.keys()].find((one) => one !== name && plain(one) === wanted)
    return other === undefined ? undefined : this.type(other, from)
  }

  /** The files that may define a name, the likeliest first. */
  #defining(name: string, owners: readonly string[], from: string): string[] {
    const likely = new Map<string, number>()
    for (const path of this.files.paths) {
      if (isDocumentation(path)) continue
      const text = this.files.text(path)
      if (text.length > largest || !text.includes(name)) continue
      const defines = definesIn(text, name)
      if (defines === 0) continue
      const owned = owners.filter((owner) => text.includes(owner) || plain(path).includes(plain(owner)))
      likely.set(path, defines + 2 * owned.length + this.#nearness(path, name, from))
    }
    const paths = [...likely].toSorted(([, one], [, other]) => other - one).map(([path]) => path)
    let read = 0
    const end = paths.findIndex((path) => {
      read += this.files.text(path).length
      return read > mostParsed
    })
    return end < 0 ? paths : paths.slice(0, end + 1)
  }

  #in(path: string, name: string): SourceSymbol[] {
    const known = this.symbols(path).filter((one) => one.name === name)
    // Macros of Rust hold code that the parser doesn't read.
    if (known.length > 0 || (languageOf(path) && !path.endsWith('.rs'))) return known
    return blocksIn(this.files.text(path), name)
  }

  #nearness(path: string, name: string, from: string): number {
    if (path === from) return 8
    const taken = this.bindings(from).filter(({ local, imported }) => local === name || imported === name)
    const leads = Math.max(0, ...taken.map(({ specifier }) => leadsTo(specifier, from, path)))
    const depth = from.split('/').length
    const aside = (isTestFile(path) ? 5 : 0) + (isAside.test(path) ? 1 : 0)
    const isOther = languageOf(path)?.id !== languageOf(from)?.id
    return 4 * leads + (4 * sharedFolders(path, from)) / depth - aside - (isOther ? 3 : 0)
  }

  #rank({ path, symbol }: Found, name: string, owners: readonly string[], from: string): number {
    const owned = owners.map((owner, at) => this.#belongs(symbol, path, owner, from) / (at + 1))
    if (owners.length > 0 && owned.every((one) => one === 0)) return 0
    const less = isLink.test(symbol.head) ? 3.5 : symbol.sort === 'function' && !symbol.body ? 1.5 : 0
    return (
      10 +
      worth[symbol.sort] -
      less +
      this.#nearness(path, name, from) +
      4 * owned.reduce((sum, one) => sum + one, 0)
    )
  }

  /** From 0, when something has nothing to do with an owner, to 3, when it stands in it. */
  #belongs({ within }: SourceSymbol, path: string, owner: string, from: string): number {
    const around = holders(within)
    if (around[0] === owner) return 3
    if (around.includes(owner)) return 2.5
    const kinds = this.#kindsOf(owner, from)
    if (around.some((one) => kinds.has(one))) return 2
    // `orderService` is likely an `OrderService`, or something from `order-service.ts`.
    const wanted = plain(owner)
    if (around.some((one) => plain(one) === wanted)) return 2
    const words = path
      .replace(/\.\w+$/, '')
      .split('/')
      .map(plain)
    // `utils.Verify` is rather in `utils/` than in a folder below.
    if (words.slice(-2).includes(wanted)) return 2
    if (words.includes(wanted)) return 1.5
    return around.some((one) => plain(one).includes(wanted)) && wanted.length > 3 ? 1 : 0
  }

  /** What a variable was declared as, and all that this builds on. */
  #kindsOf(owner: string, from: string): ReadonlySet<string> {
    return onceIn(this.#bases, `${from} ${owner}`, () => {
      const kinds = new Set(/^[A-Z]/.test(owner) ? [owner] : typesOf(owner, this.files.text(from)))
      // What is added while this runs is looked at, too.
      for (const kind of kinds) {
        const type = this.find(kind, [], from).find(({ symbol }) => symbol.sort === 'type')
        for (const base of type ? basesOf(type.symbol) : []) if (kinds.size < mostBases) kinds.add(base)
      }
      return kinds
    })
  }

  /** The function that a variable belongs to. */
  around({ path, symbol }: Found): Found | undefined {
    let holder = symbol.within
    while (holder && holder.sort !== 'function') holder = holder.within
    return holder && { path, line: holder.line, lastLine: holder.lastLine, symbol: holder }
  }

  /** `impl From<Order> for v1::Order`, `From<Order>` */
  implementing(asked: string): Found[] {
    const words = (asked.match(/\w+/g) ?? []).filter((word) => !/^(?:impl|for|crate|dyn|super)$/.test(word))
    const patterns = words.map((word) => new RegExp(String.raw`\b${word}\b`, 'g'))
    const namesAll = (head: string) => {
      let at = 0
      return patterns.every((pattern) => {
        pattern.lastIndex = at
        const isFound = pattern.test(head)
        at = pattern.lastIndex
        return isFound
      })
    }
    return this.files.paths
      .filter((path) => path.endsWith('.rs') && words.every((word) => this.files.text(path).includes(word)))
      .flatMap((path) =>
        this.symbols(path).flatMap((symbol) =>
          symbol.head.startsWith('impl') && namesAll(symbol.head)
            ? { path, line: symbol.line, lastLine: symbol.lastLine, symbol }
            : [],
        ),
      )
  }

  /** `@Entity('orders') class Order`, `__tablename__ = 'orders'`: what a database calls so. */
  stored(name: string): Found | undefined {
    const naming = new RegExp(String.raw`\b(?:entity|\w*table\w*)\b.{0,80}["'\x60]${name}["'\x60]`, 'i')
    const one = plain(singularOf(name))
    const likely = this.files.paths.toSorted(
      (path, other) => Number(plain(other).includes(one)) - Number(plain(path).includes(one)),
    )
    for (const path of likely) {
      const text = this.files.text(path)
      if (!languageOf(path) || !text.includes(name)) continue
      const line = text.split('\n').findIndex((one) => one.length <= longestLine && naming.test(one)) + 1
      const types = line > 0 ? this.symbols(path).filter(({ sort }) => sort === 'type') : []
      const symbol = types.findLast((one) => one.line <= line && line <= one.lastLine)
      if (symbol) return { path, line: symbol.line, lastLine: symbol.lastLine, symbol }
    }
    return undefined
  }

  /** What does what something without a body only declares. */
  written({ symbol, path }: Found): Found[] {
    const declaring = symbol.within?.name ?? ''
    return this.find(symbol.name, [], path).filter(({ symbol: other }) => {
      const holder = other.within
      if (!other.body || !holder || holder.name === declaring) return false
      return path.endsWith('.go') || basesOf(holder).includes(declaring)
    })
  }
}

/** The type, function or object that something stands in. */
export function holderOf({ within }: SourceSymbol): string | undefined {
  return within && !/^(?:local|space)$/.test(within.sort) && within.name !== 'exports'
    ? within.name
    : undefined
}

/** The names of what something stands in, the nearest first. */
const holders = (one: SourceSymbol | undefined): string[] => (one ? [one.name, ...holders(one.within)] : [])

/** `class Order extends Model implements Priced<Money>`: whatever stands after the name, and begins like a type. */
export function basesOf({ name, head }: SourceSymbol): string[] {
  const [after = ''] = head.slice(head.indexOf(name) + name.length).split('{', 1)
  return [...new Set(after.match(/\b[A-Z]\w+/g))]
}

/** `orders: OrderService`, `OrderService $orders`, `orders *OrderService`, `orders = new OrderService()` */
function typesOf(variable: string, text: string): string[] {
  const declared = new RegExp(
    String.raw`\b${variable}\??[ \t]*(?::=?|=)[ \t]*(?:new[ \t]+|&)?\*?(?:\w+\.)*([A-Z]\w+)|\b([A-Z]\w+)(?:<[^<>\n]{0,80}>)?\??[ \t]+[$&]?${variable}\b|\b${variable}[ \t]+\*?(?:\w+\.)?([A-Z]\w+)`,
    'g',
  )
  return Array.from(text.matchAll(declared), (found) => found.slice(1).find((one) => one !== undefined)!)
}

/** `type Response = …` within an `impl` of Rust is known to that only. */
const isGeneral = ({ sort, within }: SourceSymbol) =>
  (sort === 'type' || sort === 'value') && !within?.head.startsWith('impl')

const typeNames =
  /\b(?:class|const|enum|interface|record|struct|trait|type|union)[ \t]+(?:class[ \t]+|struct[ \t]+)?(\w+)|^\t(\w+) (?:struct|interface)\b|^(\w+(?:Schema|Serializer)) = /gm

/** The files that define types and schemas, by their names. */
function typesIn(files: ProjectText): ReadonlyMap<string, string[]> {
  const found = new Map<string, string[]>()
  for (const path of files.paths) {
    if (!languageOf(path) || isTestFile(path)) continue
    const source = files.text(path)
    if (source.length > largest) continue
    for (const [, type, inGroup, schema] of source.matchAll(typeNames))
      onceIn(found, (type ?? inGroup ?? schema)!, () => []).push(path)
  }
  return found
}

/** Where nothing but the indentation tells where something ends. */
function blocksIn(text: string, name: string): SourceSymbol[] {
  const definition = new RegExp(
    String.raw`\b(?:class|const val|def|enum|fn|fun|input|interface|message|model|object|struct|table(?:[ \t]+if not exists)?|trait|type)[ \t]+(?:<[^<>]*>[ \t]+)?["\x60]?(?:\w+\.)?${name}\b|^[ \t]*(?:-[ \t]+)?["']?${name}["']?[ \t]*[:={]`,
    'i',
  )
  const lines = text.split('\n')
  return lines.flatMap((head, at) => {
    if (!head.includes(name) || head.length > longestLine || !definition.test(head)) return []
    const [line, lastLine] = [at + 1, at + blockLength(lines.slice(at, at + longestBlock))]
    const isFunction = /\b(?:def|fn|fun)[ \t]/.test(head)
    const within = isFunction ? typeAround(lines, at) : undefined
    return [
      {
        name,
        sort: isFunction ? 'function' : /[ \t]\w/.test(head.trim()) ? 'type' : 'part',
        ...(within && { within }),
        line,
        lastLine,
        head,
        body: { line, lastLine },
      },
    ]
  })
}

const depthOf = (line: string) => line.search(/\S/)

/** `class Orders {`, above a line that stands deeper */
function typeAround(lines: readonly string[], at: number): SourceSymbol | undefined {
  const depth = depthOf(lines[at]!)
  for (let above = at - 1; above >= Math.max(0, at - longestBlock); above--) {
    const head = lines[above]!
    const isOuter = depthOf(head) >= 0 && depthOf(head) < depth && head.length <= longestLine
    const [, name] = (isOuter && /\b(?:class|interface|object|trait)[ \t]+(\w+)/.exec(head)) || []
    if (name) return { name, sort: 'type', line: above + 1, lastLine: at + 1, head }
  }
  return undefined
}

function blockLength(lines: readonly string[]): number {
  const depth = depthOf(lines[0]!)
  let end = 1
  for (; end < lines.length; end++) {
    const line = lines[end]!
    const isBracket = depthOf(line) === depth && /^\s*[[{()}\]]/.test(line)
    if (depthOf(line) >= 0 && depthOf(line) <= depth && !isBracket) break
    // `): Order {` only begins what a function does.
    if (isBracket && /^\s*(?:[}\]]|\)(?!.*[{=]$))/.test(line)) return end + 1
  }
  while (end > 1 && !lines[end - 1]!.trim()) end--
  return end
}
