import { pluralOf } from '../../frameworks/plural'
import { languageOf } from '../../languages/languages'
import { isTestFile } from '../../test-files'
import { isComment } from '../shown-lines'
import { createdTables } from './created-tables'
import type { Found, NamedSymbols } from './named-symbols'

const mostAbout = 6
/** `IEntityTypeConfiguration<Order>`, `AbstractValidator<Order>`, `IRequestHandler<Order>`; who only keeps it says nothing of it. */
const isKeeping = /(?:repository|service|dao|store|context|controller|factory|provider|client|test)\w*$/i
/** What such a type has does something: it is called, not sent. */
const isActing =
  /(?:service|repository|controller|handler|manager|client|provider|factory|errors?|exceptions?|logger|config(?:uration)?|context|middleware|module)(?:impl)?$/i
/** `impl FromStr for Order`, `impl Serialize for Order` */
const isConversion = /\b(?:Deserialize|Display|From\w*|Serialize|TryFrom)\b.*\sfor\s/s
/** Every language has these. */
const isUsual =
  /^(?:Array|Boolean|Column|Data|Date|Err|HashMap|Integer|JsonProperty|List|Long|Map|None|Object|Ok|Option(?:al)?|Override|Promise|Record|Result|Schema|Self|Set|Some|String|Task|Vec)$/
const named = /\b(?:[A-Z]\w{2,}|\w+(?:Schema|Serializer|Model)|(?<=\btypeof )\w+)\b/g

/**
 * The types that other code is made of: those of the fields of a type, and of what a function takes and gives.
 *
 * @param seen names that were looked at before
 */
export function typesWithin(shown: readonly Found[], seen: Set<string>, symbols: NamedSymbols): Found[] {
  const found: Found[] = []
  for (const one of shown) {
    const isFunction = one.symbol.sort === 'function'
    for (const [name] of (isFunction ? one.symbol.head : withoutComments(textOf(one, symbols))).matchAll(
      named,
    )) {
      if (seen.has(name) || isUsual.test(name) || isActing.test(name)) continue
      seen.add(name)
      const type = symbols.type(name, one.path)
      if (type && languageOf(type.path)?.id === languageOf(one.path)?.id) found.push(type)
    }
  }
  return found
}

/** What says more of a type than itself: how it is stored, checked, or answered. */
export function saidElsewhere(one: Found, symbols: NamedSymbols): Found[] {
  if (one.symbol.sort !== 'type') return []
  const about = one.path.endsWith('.php') ? tablesOf : one.path.endsWith('.rs') ? conversionsOf : madeFor
  return [...about(one, symbols).slice(0, mostAbout), ...createdTables(one, symbols)]
}

/** How it is read and written stands beside a type of Rust. */
const conversionsOf = ({ symbol: { name } }: Found, symbols: NamedSymbols): Found[] =>
  symbols
    .implementing(name)
    .filter(({ symbol, path }) => symbol.name === name && isConversion.test(symbol.head) && !isTestFile(path))

/** `class OrderRules : AbstractValidator<Order>` */
function madeFor({ symbol: { name }, path }: Found, symbols: NamedSymbols): Found[] {
  if (!/\.(?:cs|java)$/.test(path)) return []
  const { files } = symbols
  const given = new RegExp(String.raw`\b(?:class|record)[ \t][^\n{;]{0,200}?(\w+)<[^\n{;]{0,100}?\b${name}\b`)
  const paths = files.paths.filter(
    (other) => /\.(?:cs|java)$/.test(other) && !isTestFile(other) && files.text(other).includes(`<${name}`),
  )
  return paths
    .filter((other) => given.test(files.text(other)))
    .slice(0, mostAbout)
    .flatMap((other) =>
      symbols.symbols(other).flatMap((symbol) => {
        const kind = symbol.sort === 'type' && given.exec(symbol.head)?.[1]
        const isAbout = kind && !isKeeping.test(kind) && !isKeeping.test(symbol.name)
        return isAbout ? { path: other, line: symbol.line, lastLine: symbol.lastLine, symbol } : []
      }),
    )
}

/** The columns of a model of PHP stand in its migrations. */
function tablesOf({ symbol, path }: Found, symbols: NamedSymbols): Found[] {
  if (!/\bextends\s+\w*(?:Model|Authenticatable|Pivot)\b/.test(symbol.head)) return []
  return symbols
    .find(tableOf(symbol.name), [], path)
    .filter((one) => /^Schema::/.test(one.symbol.head) && one.symbol.within?.name !== 'down')
    .toSorted((one, other) => one.path.localeCompare(other.path))
}

const tableOf = (name: string) => pluralOf(name.replace(/\B[A-Z]/g, '_$&').toLowerCase())

const textOf = ({ path, line, lastLine }: Found, { files }: NamedSymbols) =>
  files
    .lines(path)
    .slice(line - 1, lastLine)
    .join('\n')
const withoutComments = (text: string) =>
  text
    .split('\n')
    .filter((line) => !isComment(line) && !/^\s*#\[derive/.test(line))
    .join('\n')
    .replace(/(["'`])(?:\\.|(?!\1)[^\\\n])*\1/g, '')
