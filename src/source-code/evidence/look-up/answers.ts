/*
 * Turns one question from somebody reading a program into ranges of code to show, notes in words,
 * or both. Quoted text, a file, a folder and a path that does not exist are tried in that order,
 * and what is left counts as a name. A name goes through ever weaker steps: imports, definitions
 * and `require` links first, then the type that should own it, at last the places that mention it.
 * A step that returns undefined hands over to the next one. `near` is the path of the asking file:
 * imports are read from there, and closeness is measured from it.
 */
import { languageOf } from '../../languages/languages'
import { sharedFolders } from '../../program/links/paths'
import { isTestFile } from '../../test-files'
import { askedFile, askedFolder } from './asked-files'
import { foundWords } from './found-words'
import { leadsTo } from './imported-paths'
import { type Found, holderOf, type NamedSymbols } from './named-symbols'
import type { Range } from './shortened'

/** The answer to one question: code, and words about it. */
export interface Answer {
  shown: readonly (Range | Found)[]
  notes: readonly string[]
}

const mostOthers = 6
const mostWritten = 3
/**
 * This also ends a circle of `require` lines that name each other: links are followed at hops 0 to
 * 3, and at hop 4 the definition found is taken as it is.
 */
const mostHops = 3
/** A resource and a model may have the same name. */
const mostTypes = 2
/** `src/orders.ts:12` */
const isPath = /\/([\w-]+)[\w.-]*\.\w{1,6}(?:[:#]L?\d+\D*\d*)?$/
/** Somebody may write a name as it is defined. */
const isKeyword =
  /^(?:async|class|const|crate|def|enum|fn|func|function|impl|interface|let|new|self|static|struct|super|this|trait|type|var)$/

/** Finds what is meant by a name, a path or words in quotes. */
export function answerTo(asked: string, symbols: NamedSymbols, near: string): Answer {
  const { files } = symbols
  const [, words] = /^["'`](.+)["'`]$/s.exec(asked) ?? []
  // Some escape the quotes within, as in a program.
  const found = words && (foundWords(words, files) ?? foundWords(words.replaceAll('\\"', '"'), files))
  if (words) return said(found ?? `--- No line has ${asked} ---`)
  const file = askedFile(asked, files)
  if (file) return { shown: [file], notes: also(file.others) }
  const folder = askedFolder(asked, files.paths)
  if (folder) return said(folder)
  // `src/orders.service.ts:12` gives `orders`, the part before the first dot, so that the note can
  // offer other paths containing it.
  const [, missing] = isPath.exec(asked) ?? []
  return missing ? said(noFile(asked, missing, files.paths)) : named(asked, symbols, near)
}

const noFile = (asked: string, name: string, paths: readonly string[]) =>
  [`--- There is no ${asked} here ---`, ...also(paths.filter((path) => path.includes(name)))].join('\n')

const said = (...notes: string[]): Answer => ({ shown: [], notes })
/**
 * An empty list gives no note at all, so callers can spread the result unchecked. Of seven places,
 * six are listed and `…` stands for the rest.
 */
const also = (places: readonly string[]) =>
  places.length > 0
    ? [`(Also ${places.slice(0, mostOthers).join(', ')}${places.length > mostOthers ? ', …' : ''})`]
    : []

function named(asked: string, symbols: NamedSymbols, near: string): Answer {
  const implemented = /<|\bfor\b/.test(asked) ? symbols.implementing(asked) : []
  if (implemented.length > 0) return { shown: implemented.slice(0, mostWritten), notes: [] }
  // `OrderService<T>.find(id)` becomes `OrderService.find`. The arrow has to be replaced before
  // matching: hyphens belong to words here, so `order->save` would otherwise give `order-`.
  const words = asked
    .replace(/<[^<>]*>|\(.*$/gs, '')
    .replaceAll('->', '.')
    .match(/[\w-]+/g)
  // Reversed, the last word is the name and its nearest owner comes first: `shop.Order.total`
  // gives `total`, then `Order`, `shop`.
  const [name, ...owners] = (words ?? []).filter((word) => !isKeyword.test(word)).toReversed()
  if (!name) return said(`--- ${asked} is not defined here ---`)
  return (
    follow(name, owners, symbols, near) ??
    withinOwner(name, owners, symbols, near) ??
    mentioned(asked, name, symbols, near)
  )
}

/** What goes by this name, also where a file gives it another one. */
function follow(
  name: string,
  owners: readonly string[],
  symbols: NamedSymbols,
  near: string,
  hops = 0,
): Answer | undefined {
  // No owners pass as well. `orders.handle` may go through an import, whereas `Order.handle` names
  // a type, so the imports are not asked.
  const isOfModule = owners.every((one) => /^[a-z]/.test(one))
  const taken = isOfModule ? takenIn(name, near, symbols) : undefined
  if (taken) return taken
  const found = symbols.find(name, owners, near)
  const linked = found[0] && linkedBy(found[0], name, symbols, hops)
  if (linked) return linked
  // A line that only requires something is the last choice: it is shown if nothing else goes by
  // the name.
  const best = found.find(({ symbol }) => !linkIn(symbol.head)) ?? found[0]
  const file = owners.length === 0 ? fileCalled(name, near, best, symbols) : undefined
  if (file) return { shown: [file], notes: [] }
  if (!best) return undefined
  const isVague = /^(?:local|part)$/.test(best.symbol.sort) || isTestFile(best.path)
  const type = isVague && owners.length === 0 ? symbols.typeLike(name, near) : undefined
  // The type comes first. A match in a test file is dropped once there is such a type, but a local
  // or a part still follows it.
  const shown = [
    ...(type ? [type] : []),
    ...(type && isTestFile(best.path) ? [] : wholeOf(best, found, symbols)),
  ]
  const others = found.filter(
    (one) => isTold(one, best) && !shown.some((known) => known.path === one.path && contains(known, one)),
  )
  return { shown, notes: also(others.map(placed)) }
}

/** `const Orders = require('../models').order` only leads on. */
function linkedBy(
  { path, symbol }: Found,
  name: string,
  symbols: NamedSymbols,
  hops: number,
): Answer | undefined {
  const link = linkIn(symbol.head)
  // `const order = require('./models').order` would only look up the same name again, so the
  // caller goes on with what it has found.
  if (!link || link.name === name || hops > mostHops) return undefined
  // From here on the linking file is the asking one, since its own imports decide what the new
  // name means.
  if (link.name) return follow(link.name, [], symbols, path, hops + 1)
  const file = fileOf(link.from, path, symbols)
  return file && { shown: [file], notes: [] }
}

/**
 * Compares lines only, so the caller has to make sure that both are in the same file.
 */
const contains = (one: Range, other: Range) => one.line <= other.line && other.lastLine <= one.lastLine

/** Those that may be meant as well. */
const isTold = ({ path, symbol }: Found, best: Found) =>
  !/^(?:local|space)$/.test(symbol.sort) &&
  (symbol.sort !== 'part' || best.symbol.sort === 'part') &&
  (!isTestFile(path) || isTestFile(best.path))

/** `import { handle as orders }`, `const orders = require('./orders')`: what the asking file calls so. */
function takenIn(name: string, near: string, symbols: NamedSymbols): Answer | undefined {
  const all = symbols.bindings(near).filter(({ local }) => local === name)
  // In Rust, a module and what is used of it may have the same name.
  const taken = all.find(({ imported }) => imported !== '*') ?? all[0]
  // Without a new name, the import adds nothing to the plain search by name.
  if (!taken || taken.imported === name) return undefined
  if (!/^(?:\*|default)$/.test(taken.imported)) {
    const found = symbols.find(taken.imported, [], near)
    // The definition in a file that the import leads to wins over others of that name; if there is
    // none, the first found has to do.
    const best = found.find(({ path }) => leadsTo(taken.specifier, near, path) > 0) ?? found[0]
    return best && { shown: [best], notes: [] }
  }
  const file = fileOf(taken.specifier, near, symbols)
  // With `import Order from './order'`, the whole file is shown only if it defines no `Order`.
  // Otherwise undefined lets the search by name show just that definition.
  const isNamed = file && symbols.symbols(file.path).some((one) => one.name === name && !linkIn(one.head))
  return file && !isNamed ? { shown: [file], notes: [] } : undefined
}

function linkIn(head: string): { from: string; name?: string } | undefined {
  // `= require('../models').order` gives `../models` and `order`. Without a property the name is
  // left out, which tells callers that the whole file is meant.
  const [, from, name] = /=\s*require\(['"]([^'"]+)['"]\)(?:\.(\w+))?/.exec(head) ?? []
  return from ? { from, ...(name && { name }) } : undefined
}

const placed = ({ path, line, symbol }: Found) => {
  const holder = holderOf(symbol)
  return `${path}:${line}${holder ? ` in ${holder}` : ''}`
}

/** With its overloads; what is only declared with what does it; for a variable, the function that works with it. */
function wholeOf(best: Found, found: readonly Found[], symbols: NamedSymbols): Found[] {
  const { symbol, path } = best
  if (symbol.sort === 'local') {
    const around = symbols.around(best)
    return [around ?? best]
  }
  const holder = symbol.within?.name
  // Same file, sort and holder: a method of that name in another class is no overload.
  const same = found.filter(
    (one) => one.path === path && one.symbol.sort === symbol.sort && one.symbol.within?.name === holder,
  )
  const isDeclared = symbol.sort === 'function' && !symbol.body
  return isDeclared ? [...same, ...symbols.written(best).slice(0, mostWritten)] : same
}

/** `Package.getRouteKeyName` may be what `Package` gets from elsewhere: then that type says what it builds on. */
function withinOwner(
  name: string,
  [owner, ...others]: readonly string[],
  symbols: NamedSymbols,
  near: string,
): Answer | undefined {
  if (!owner) return undefined
  const all = symbols.find(name, [], near)
  const found = all.filter((one) => isTold(one, all[0]!))
  const holders = symbols.find(owner, others, near).filter(({ symbol }) => symbol.sort === 'type')
  // The best holder sets the language; types of that name in other languages are dropped.
  const types = holders.filter(({ path }) => languageOf(path) === languageOf(holders[0]!.path))
  if (types.length + found.length === 0) return undefined
  const note = `--- ${owner} has no ${name} of its own here ---`
  // Up to two owner types are shown. If the owner is unknown, one definition of the bare name
  // takes their place, and the note lists the others.
  const shown = (types.length > 0 ? types : found).slice(0, types.length > 0 ? mostTypes : 1)
  return { shown, notes: [note, ...also(found.filter((one) => !shown.includes(one)).map(placed))] }
}

/** `Program` may be a file without any class. */
function fileCalled(
  name: string,
  near: string,
  best: Found | undefined,
  { files }: NamedSymbols,
): Range | undefined {
  // The name consists of word characters and hyphens, so it needs no escaping. `Program.cs` fits
  // `Program`, but `Program.test.cs` does not.
  const called = new RegExp(`(?:^|/)${name}\\.\\w+$`)
  const path = files.paths.find((one) => called.test(one) && languageOf(one)?.id === languageOf(near)?.id)
  // A file beats a definition only by sharing more folders with the asking file; on a tie the
  // definition stays.
  const isNearer = path && (!best || sharedFolders(path, near) > sharedFolders(best.path, near))
  return isNearer ? { path, line: 1, lastLine: files.lines(path).length } : undefined
}

function fileOf(specifier: string, importer: string, { files }: NamedSymbols): Range | undefined {
  // Stricter than the test for named imports, which takes anything above 0. Of several fitting
  // files, the one with the shortest path is meant.
  const [path] = files.paths
    .filter((one) => leadsTo(specifier, importer, one) === 1)
    .toSorted((one, other) => one.length - other.length)
  return path ? { path, line: 1, lastLine: files.lines(path).length } : undefined
}

/** Where it comes from, and where it is spoken of. */
function mentioned(asked: string, name: string, symbols: NamedSymbols, near: string): Answer {
  const stored = symbols.stored(name) ?? symbols.typeLike(name, near)
  if (stored) return { shown: [stored], notes: [] }
  const taken = symbols.bindings(near).find(({ local }) => local === name)
  const from = taken ? [`It is imported from ${taken.specifier}.`] : []
  // The question as it was asked is searched first, as it says more than the bare name.
  const places = foundWords(asked, symbols.files, mostOthers) ?? foundWords(name, symbols.files, mostOthers)
  return said([`--- ${asked} is not defined here ---`, ...from, ...(places ? [places] : [])].join('\n'))
}
