/*
 * Carries out string, pattern and list operations on values as far as the traced code makes them
 * known. The natives in the table read their receiver and arguments, do the real JavaScript
 * operation when enough is known, and otherwise give back the receiver or argument, or a value
 * that is less exact. Patterns pass through one check before they run, whether for a test, a match
 * or a replacement.
 */
import { type Call, methodsOf, type Native } from '../program/natives'
import {
  decided,
  itemsOf,
  list,
  oneOf,
  plainTextOf,
  shaped,
  text,
  textOf,
  unknown,
  type Value,
} from '../program/values'
import { each } from '../types/basics'
import { asks, beginsWith } from './text-questions'

// Programs make addresses of the names of files; what is known of a name stays known while they do.

/** An expression of the project that ends soon on this text: one with few repetitions, and none in another. */
function patternOf(value: Value | undefined, { length }: string): RegExp | undefined {
  const one = oneOf(value)
  const written = one.is === 'outside' && one.path === 'pattern' ? plainTextOf(one.args?.[0]) : undefined
  const [, source, flags] = /^\/(.*)\/([a-z]*)$/s.exec(written ?? '') ?? []
  if (source === undefined) return undefined
  const repetitions = source.match(/[*+{]/g)?.length ?? 0
  // Backtracking can explode when a repeated group is itself repeated, so `/(a+)+b/` is refused
  // whatever the text. `/^v\d+$/` has one repetition and is tried on texts of up to 300
  // characters.
  if (repetitions > 3 || /\)[*+{]/.test(source) || (repetitions > 0 && length > 300)) return undefined
  try {
    return new RegExp(source, flags?.replace(/[^gimsu]/g, ''))
  } catch {
    // A source that this engine can't compile counts as no pattern.
    return undefined
  }
}

const numberOf = (value: Value | undefined): number | undefined => {
  const one = oneOf(value)
  return one.is === 'constant' && typeof one.value === 'number' ? one.value : undefined
}

/** From where to where, if the code says it. */
function rangeOf({ args }: Call): [number, number | undefined] | undefined {
  const [from, to] = args.map(numberOf)
  // An end that is given but not known must not pass for a missing one: `slice(1, n)` would
  // otherwise run to the end of the text.
  return from === undefined || (args.length > 1 && to === undefined) ? undefined : [from, to]
}

const fits = (pattern: Value | undefined, value: Value | undefined): Value => {
  const whole = value?.is === 'text' ? plainTextOf(value) : undefined
  const expression = patternOf(pattern, whole ?? '')
  // The expression is built anew for each question, so a `g` flag carries no position over from an
  // earlier test. Unless both sides are known, the answer is just some boolean.
  return expression && whole !== undefined ? decided(expression.test(whole)) : shaped({ type: 'boolean' })
}

const replaced =
  (all: boolean): Native =>
  ({ self, args }) => {
    const whole = textOf(self)
    const to = textOf(args[1])
    if (whole === undefined) return self ?? unknown
    const from = patternOf(args[0], whole) ?? textOf(args[0])
    // With an unknown search or replacement the text stays as it was, so that what is known of it
    // is not lost.
    if (from === undefined || to === undefined) return text(whole)
    return text(all ? whole.replaceAll(from, to) : whole.replace(from, to))
  }

/**
 * A run of capitals gives up its last letter to a following small one: `parseHTMLPage2` is
 * `parse`, `HTML`, `Page`, `2`, and so `parse-html-page-2` in kebab case. Other characters only
 * separate words and are dropped.
 */
const words = (name: string) => name.match(/[A-Z]{2,}(?=[A-Z][a-z]|\b|[_\d])|[A-Z]?[a-z]+|[A-Z]+|\d+/g) ?? []
/**
 * The rest becomes small, unlike in `upperFirst`: `userID` gives `Userid` here and `UserID` there.
 */
const capital = (word: string) => word.slice(0, 1).toUpperCase() + word.slice(1).toLowerCase()

/** Names are written in another way to become addresses: `listTables` is `/list-tables`. */
const writings: Record<string, (name: string) => string> = {
  ...each('kebabCase paramCase', (name: string) => words(name).join('-').toLowerCase()),
  snakeCase: (name) => words(name).join('_').toLowerCase(),
  camelCase: (name) =>
    words(name)
      .map((one, at) => (at ? capital(one) : one.toLowerCase()))
      .join(''),
  pascalCase: (name) => words(name).map(capital).join(''),
  capitalize: capital,
  upperFirst: (name) => name.slice(0, 1).toUpperCase() + name.slice(1),
  lowerFirst: (name) => name.slice(0, 1).toLowerCase() + name.slice(1),
  ...each('toLower lowerCase', (name: string) => name.toLowerCase()),
}

const written = Object.fromEntries(
  Object.entries(writings).flatMap(([name, write]) =>
    ['lodash', 'change-case', 'lodash-es'].map((from): [string, Native] => [
      `${from}.${name}`,
      ({ args }) => {
        const said = plainTextOf(args[0])
        // An argument whose text is not known is handed on unchanged.
        return said === undefined ? (args[0] ?? unknown) : text(write(said))
      },
    ]),
  ),
)

export const scriptTexts: Record<string, Native> = {
  ...written,
  ...methodsOf(['text'], {
    replace: replaced(false),
    replaceAll: replaced(true),
    endsWith: asks((whole, part) => whole.endsWith(part)),
    startsWith: beginsWith,
    includes: asks((whole, part) => whole.includes(part)),
    match: ({ self, args }) => {
      // `match` gives an array or null, never a boolean, so an undecided answer becomes unknown; a
      // decided one serves for conditions.
      const found = fits(args[0], self)
      return found.is === 'constant' ? found : unknown
    },
    ...each('slice substring', ((call) => {
      const whole = textOf(call.self)
      const range = rangeOf(call)
      return whole === undefined || !range ? (call.self ?? unknown) : text(whole.slice(...range))
    }) as Native),
  }),
  // `major(manifest.version)` says the version of an API.
  'semver.major': ({ args }) => {
    const said = plainTextOf(args[0])
    return said === undefined ? unknown : text(String(Number.parseInt(said, 10)))
  },
  'pattern.test': ({ self, args }) => fits(self, args[0]),
  'list.slice': (call) => {
    const range = rangeOf(call)
    const whole = oneOf(call.self)
    // Positions mean something only in a list whose items are all known, so an open one is given
    // back whole.
    const isWhole = whole.is === 'list' && !whole.open && range
    return isWhole ? list(itemsOf(whole).slice(...range)) : (call.self ?? unknown)
  },
}

/** `''.length` is the way to ask whether there is anything. */
export const lengthOfText = (value: Value): Value => {
  const whole = value.is === 'text' ? plainTextOf(value) : undefined
  return whole === undefined
    ? shaped({ type: 'integer' })
    : { is: 'constant', value: whole.length, isSure: true }
}
