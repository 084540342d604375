/*
 * Works out what a call of a text or list method yields while a request is traced, and answers
 * `unknown` where that can't be told. `callText` takes a known text, and `callMissing` runs it on
 * an empty one to learn what kind of result a missing credential leads to. `callList` hands
 * callbacks to the `Way` and reads their outcomes through its `truthOf`. Results that hang on a
 * missing credential carry `isMissed`, which has to survive these calls.
 */
import { fitting } from '../../program/fitting-pattern'
import { not } from './operators'
import { wordsIn } from './responses'
import { decided, isMissing, plain, something, type Thing, unknown } from './things'
import type { Way } from './way'

// Methods of texts and lists that may decide about a request. Languages differ in their names: `startsWith`, `has_prefix`.

type TextWork = (text: string, one: string) => string | boolean | number

/**
 * Names stand here in lower case and without underscores, as `plainName` makes them before the
 * lookup: `has_prefix` and `HasPrefix` both find `hasprefix`. A key written in another way would
 * never be found.
 */
const ofTexts = new Map(
  (
    [
      ['startswith hasprefix', (text, one) => text.startsWith(one)],
      // Of `/cars`, `/carsharing` is no part.
      ['startswithsegments', (text, one) => `${text}/`.toLowerCase().startsWith(`${one}/`.toLowerCase())],
      ['endswith hassuffix', (text, one) => text.endsWith(one)],
      ['includes contains has', (text, one) => text.includes(one)],
      ['indexof find', (text, one) => text.indexOf(one)],
      ['tolowercase tolower lower', (text) => text.toLowerCase()],
      ['touppercase toupper upper', (text) => text.toUpperCase()],
      ['trim strip trimspace', (text) => text.trim()],
      ['rstrip trimright', (text, one) => withoutEnd(text, one)],
      ['lstrip trimleft', (text, one) => reversed(withoutEnd(reversed(text), one))],
      ['tostring name', (text) => text],
      ['equals', (text, one) => text === one],
      ['equalsignorecase', (text, one) => text.toLowerCase() === one.toLowerCase()],
      ['isempty isblank', (text) => text.trim() === ''],
      ['length', (text) => text.length],
      ['matches', (text, one) => fitting(`^(?:${one})$`)?.(text) ?? false],
    ] satisfies [string, TextWork][]
  ).flatMap(([names, work]) => names.split(' ').map((name): [string, TextWork] => [name, work])),
)

/** `path.rstrip('/')`: the characters that may go, or all blanks. */
function withoutEnd(text: string, characters: string): string {
  let end = text.length
  // Without `characters`, blanks go. For `/cars//` and `/`, `end` falls from 7 to 5, which leaves
  // `/cars`.
  while (end > 0 && (characters ? characters.includes(text[end - 1]!) : !text[end - 1]!.trim())) end--
  return text.slice(0, end)
}

/**
 * Lets `lstrip` use `withoutEnd`. Spreading splits by code points, so surrogate pairs stay whole.
 */
const reversed = (text: string): string => [...text].toReversed().join('')

const plainName = (name: string) => name.replaceAll('_', '').toLowerCase()

/** `(headers.authorization ?? '').replace('Bearer ', '')`: what is made of a missing text is missing, too. */
export function callMissing(text: Thing, name: string, args: Thing[]): Thing {
  // A `startsWith('Bearer ')` gives false here, which is marked as due to the missing credential.
  // If a text or nothing certain comes out, the missing thing itself is passed on; after a split,
  // it is the only item of the list.
  const found = callText('', name, args)
  if (found.is === 'list') return { is: 'list', items: [text] }
  return found.is === 'plain' && typeof found.value !== 'string' ? { ...found, isMissed: true } : text
}

export function callText(text: string, name: string, args: Thing[]): Thing {
  const said = args.map((one) => (one.is === 'plain' ? String(one.value ?? '') : undefined))
  // One argument that isn't plain rules out the table, while null and undefined count as an empty
  // text.
  const work = said.includes(undefined) ? undefined : ofTexts.get(plainName(name))
  if (work) return { ...plain(work(text, said[0] ?? '')), ...(args.some(isMissing) && { isMissed: true }) }
  // `said` holds texts only, so the values are read again with their types: `substring` needs
  // numbers.
  const [from, to] = args.map((one) => (one.is === 'plain' ? one.value : undefined))
  if (name === 'substring' && typeof from === 'number' && (args.length < 2 || typeof to === 'number'))
    return plain(text.slice(from, to as number | undefined))
  // `path.replaceFirst("/api", "")`
  if (
    /^replace/.test(name) &&
    typeof from === 'string' &&
    typeof to === 'string' &&
    !/[\\^$.|?*+()[\]{}]/.test(from)
  )
    return plain(/First$/.test(name) ? text.replace(from, () => to) : text.replaceAll(from, () => to))
  // `'{}?next={}'.format(reverse('login'), path)`
  if (name === 'format' && text)
    return { is: 'unknown', isThere: true, says: [text, ...args.map((one) => wordsIn(one))].join('') }
  // `/cars/7` split at `/` gives an empty text, `cars` and `7`.
  if (name === 'split' && typeof said[0] === 'string')
    return { is: 'list', items: text.split(said[0]).map((part) => plain(part)) }
  // `(token = '') => token.replace(/^Bearer /, '')`
  if (text === '' && /^(?:slice|substr|replace)/.test(name)) return plain('')
  // What these make of the text isn't worked out, only taken to be truthy; for other methods not
  // even that is assumed.
  return /^(?:slice|substr|replace|concat|pad)/.test(name) ? something : unknown
}

export function callList(way: Way, items: Thing[], name: string, args: Thing[]): Thing {
  const [first = unknown] = args
  // A function, so that callbacks run only for the methods that need them, and then for all items,
  // even after one that settles the outcome.
  const each = () => items.map((one, index) => way.call(first, [one, plain(index)]))
  switch (name) {
    case 'includes':
    case 'contains':
    case 'has':
      return isAmong(first, items)
    case 'indexOf': {
      const held = isAmong(first, items)
      // The spread keeps `isMissed` on the -1. Where the item is found, its position stays
      // unknown.
      return held.is === 'plain' && !held.value ? { ...held, value: -1 } : unknown
    }
    case 'isEmpty':
      return plain(items.length === 0)
    case 'stream':
    case 'toList':
    case 'collect':
      return { is: 'list', items }
    case 'some':
    case 'every':
    case 'anyMatch':
    case 'allMatch':
      return tested(
        each().map((one) => way.truthOf(one)),
        /^(?:some|any)/.test(name),
      )
    case 'noneMatch':
      return not(
        way,
        tested(
          each().map((one) => way.truthOf(one)),
          true,
        ),
      )
    case 'filter': {
      const held = each().map((one) => way.truthOf(one))
      // A single undecided item makes the whole list unknown, since its length and order would be
      // uncertain.
      return held.includes(undefined) ? unknown : { is: 'list', items: items.filter((_, at) => held[at]) }
    }
    case 'map':
      return { is: 'list', items: each() }
    case 'forEach':
      each()
      return plain(undefined)
    case 'push':
    case 'add':
    case 'append':
      // Changes the given array itself, so whoever holds the same list sees the new items.
      items.push(...args)
      return something
    case 'join':
      return something
    case 'concat':
      return {
        is: 'list',
        items: [...items, ...args.flatMap((one) => (one.is === 'list' ? one.items : [one]))],
      }
    default:
      return unknown
  }
}

/** A missing credential is in no list. */
export function isAmong(one: Thing, items: readonly Thing[]): Thing {
  // Comes first, so that it holds even for a list with unknown items.
  if (isMissing(one)) return decided(false)
  // Types may stand in a list, too: `Anonymous in self.allowed`
  const meant = (item: Thing) =>
    item.is === 'plain'
      ? item.value
      : item.is === 'started' && item.value.is === 'type'
        ? item.value.code
        : undefined
  const said = items.map(meant)
  const wanted = meant(one)
  // One unreadable item is enough for `unknown`, even if another one matches.
  const isKnown = (one.is === 'plain' || wanted !== undefined) && !said.includes(undefined)
  return isKnown ? plain(said.includes(wanted)) : unknown
}

/**
 * `enough` is the outcome that settles the test alone: true for `some`, false for `every`. It is
 * looked for before the undecided ones, so true beside undefined still makes `some` true, but
 * false beside undefined leaves it unknown. An empty list gives `!enough`: false for `some`, true
 * for `every`.
 */
const tested = (held: (boolean | undefined)[], enough: boolean): Thing =>
  held.includes(enough) ? plain(enough) : held.includes(undefined) ? unknown : plain(!enough)
