import { decided, isMissing, plain, something, type Thing, unknown } from './things'
import type { Way } from './way'

// Methods of texts and lists that may decide about a request. Languages differ in their names: `startsWith`, `has_prefix`.

type TextWork = (text: string, one: string) => string | boolean | number

const ofTexts = new Map(
  (
    [
      ['startswith hasprefix', (text, one) => text.startsWith(one)],
      ['endswith hassuffix', (text, one) => text.endsWith(one)],
      ['includes contains', (text, one) => text.includes(one)],
      ['indexof find', (text, one) => text.indexOf(one)],
      ['tolowercase tolower lower', (text) => text.toLowerCase()],
      ['touppercase toupper upper', (text) => text.toUpperCase()],
      ['trim strip trimspace', (text) => text.trim()],
      ['tostring', (text) => text],
    ] satisfies [string, TextWork][]
  ).flatMap(([names, work]) => names.split(' ').map((name): [string, TextWork] => [name, work])),
)

const plainName = (name: string) => name.replaceAll('_', '').toLowerCase()

export function callText(text: string, name: string, args: Thing[]): Thing {
  const said = args.map((one) => (one.is === 'plain' ? String(one.value ?? '') : undefined))
  const work = said.includes(undefined) ? undefined : ofTexts.get(plainName(name))
  if (work) return plain(work(text, said[0] ?? ''))
  if (name === 'split' && typeof said[0] === 'string')
    return { is: 'list', items: text.split(said[0]).map((part) => plain(part)) }
  return /^(?:slice|substr|replace|concat|pad)/.test(name) ? something : unknown
}

export function callList(way: Way, items: Thing[], name: string, args: Thing[]): Thing {
  const [first = unknown] = args
  const each = () => items.map((one, index) => way.call(first, [one, plain(index)]))
  switch (name) {
    case 'includes':
    case 'contains':
      return isAmong(first, items)
    case 'some':
    case 'every':
      return tested(
        each().map((one) => way.truthOf(one)),
        name === 'some',
      )
    case 'filter': {
      const held = each().map((one) => way.truthOf(one))
      return held.includes(undefined) ? unknown : { is: 'list', items: items.filter((_, at) => held[at]) }
    }
    case 'map':
      return { is: 'list', items: each() }
    case 'forEach':
      each()
      return plain(undefined)
    case 'push':
    case 'append':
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
  if (isMissing(one)) return decided(false)
  const said = items.map((item) => (item.is === 'plain' ? item.value : undefined))
  return one.is !== 'plain' || said.includes(undefined) ? unknown : plain(said.includes(one.value))
}

const tested = (held: (boolean | undefined)[], enough: boolean): Thing =>
  held.includes(enough) ? plain(enough) : held.includes(undefined) ? unknown : plain(!enough)

/** The texts of a response: one with status 200 may still say that access is denied. */
export function wordsIn(one: Thing | undefined, depth = 0): string {
  if (one?.is === 'plain') return String(one.value)
  if (one?.is === 'object' && depth < 3)
    return [...one.members].map(([name, value]) => `${name}: ${wordsIn(value, depth + 1)}`).join('\n')
  return ''
}
