/*
 * Carries out methods of strings and lists whose values the walk knows, so that tests built on
 * them can be decided instead of left open. Callbacks of lists run through the walk's own `call`,
 * so whatever they change or refuse counts for the path. Results that can't be computed come back
 * as `unknown` or `something`.
 */
import { isMissing, plain, something, type Thing, truthOf, unknown } from './things'
import type { Way } from './way'

// Methods of strings and arrays that may decide about a request.

type TextWork = (text: string, one: string) => string | boolean | number

const ofTexts = new Map<string, TextWork>(
  Object.entries({
    startsWith: (text, one) => text.startsWith(one),
    endsWith: (text, one) => text.endsWith(one),
    includes: (text, one) => text.includes(one),
    indexOf: (text, one) => text.indexOf(one),
    toLowerCase: (text) => text.toLowerCase(),
    toUpperCase: (text) => text.toUpperCase(),
    trim: (text) => text.trim(),
    toString: (text: string) => text,
  } satisfies Record<string, TextWork>),
)

export function callText(text: string, name: string, args: Thing[]): Thing {
  // Undefined marks an argument that isn't plain; one of these is enough to give up computing the
  // result.
  const said = args.map((one) => (one.is === 'plain' ? String(one.value ?? '') : undefined))
  const work = said.includes(undefined) ? undefined : ofTexts.get(name)
  if (work) return plain(work(text, said[0] ?? ''))
  if (name === 'split' && typeof said[0] === 'string')
    return { is: 'list', items: text.split(said[0]).map((part) => plain(part)) }
  return /^(?:slice|substr|replace|concat|pad)/.test(name) ? something : unknown
}

export function callList(way: Way, items: Thing[], name: string, args: Thing[]): Thing {
  const [first = unknown] = args
  // A function, so that callbacks run only for the methods that use them.
  const each = () => items.map((one, index) => way.call(first, [one, plain(index)]))
  switch (name) {
    case 'includes': {
      // Looking for a missing value fails because the request is anonymous, and the mark keeps
      // that reason.
      if (isMissing(first)) return { ...plain(false), isMissed: true }
      const said = items.map((one) => (one.is === 'plain' ? one.value : undefined))
      if (first.is !== 'plain' || said.includes(undefined)) return unknown
      return plain(said.includes(first.value))
    }
    case 'some':
    case 'every':
      return tested(each().map(truthOf), name === 'some')
    case 'filter': {
      const held = each().map(truthOf)
      // One undecided callback leaves open which items remain, so the whole list becomes unknown.
      return held.includes(undefined) ? unknown : { is: 'list', items: items.filter((_, at) => held[at]) }
    }
    case 'map':
      return { is: 'list', items: each() }
    case 'forEach':
      each()
      return plain(undefined)
    case 'push':
      // Changes the list in place, so whatever else holds the same array sees the new items.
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

/**
 * One deciding answer outweighs undecided ones. For `some`, [undefined, true] gives true and
 * [undefined, false] gives unknown; an empty list gives false for `some` and true for `every`.
 */
const tested = (held: (boolean | undefined)[], enough: boolean): Thing =>
  held.includes(enough) ? plain(enough) : held.includes(undefined) ? unknown : plain(!enough)
