/*
 * Carries out PHP's and Laravel's text functions on texts that are known, so that names and paths
 * can still be told after they were cut or rewritten. `written` wraps the plain string functions
 * as natives, and the rest read their own arguments. Where a text can't be told, each falls back
 * to its input, to unknown or to an open list.
 */
import type { Native } from '../program/natives'
import { list, oneOf, plainTextOf, shaped, text, unknown, type Value } from '../program/values'

// Names of classes and files are cut and written in other ways to become addresses: `UserGroupController` is `user-group`.

const withBreaks = (name: string, between: string) =>
  name
    .replace(/(?:^|\s+)(\S)/g, (_, first: string) => first.toUpperCase())
    .replace(/(.)(?=[A-Z])/g, `$1${between}`)
    .toLowerCase()

const isLower = (name: string) => /^[a-z]*$/.test(name)

const studly = (name: string) =>
  name.replace(/(?:^|[-_\s]+)([^-_\s])/g, (_, first: string) => first.toUpperCase())

const lowerFirst = (name: string) => name.slice(0, 1).toLowerCase() + name.slice(1)

/**
 * For `Str.kebab`, `UserGroup` becomes `User-Group` and then `user-group`. Each capital gets its
 * own break, so `HTMLPage` is `h-t-m-l-page`.
 */
const writings: Record<string, (name: string) => string> = {
  strtolower: (name) => name.toLowerCase(),
  mb_strtolower: (name) => name.toLowerCase(),
  strtoupper: (name) => name.toUpperCase(),
  ucfirst: (name) => name.slice(0, 1).toUpperCase() + name.slice(1),
  lcfirst: lowerFirst,
  'Str.lower': (name) => name.toLowerCase(),
  'Str.upper': (name) => name.toUpperCase(),
  'Str.kebab': (name) => (isLower(name) ? name : withBreaks(name, '-')),
  'Str.snake': (name) => (isLower(name) ? name : withBreaks(name, '_')),
  'Str.studly': studly,
  'Str.camel': (name) => lowerFirst(studly(name)),
}

const written =
  (write: (name: string) => string): Native =>
  ({ args }) => {
    const said = plainTextOf(args[0])
    // What isn't a known text is passed on unchanged, so an input stays that input.
    return said === undefined ? (args[0] ?? unknown) : text(write(said))
  }

const numberIn = (value: Value | undefined): number | undefined =>
  value?.is === 'constant' && typeof value.value === 'number' ? value.value : undefined

/** `substr($name, 0, -10)`: what is negative counts from the end. */
const part: Native = ({ args: [of, from, size] }) => {
  const whole = plainTextOf(of)
  const start = numberIn(from)
  if (whole === undefined) return of ?? unknown
  if (start === undefined) return unknown
  const rest = whole.slice(start)
  const length = numberIn(size)
  // A length that was given but can't be told must not pass for none, which would take the whole
  // rest. `substr('UserController', 0, -10)` gives `User`.
  return size && length === undefined ? unknown : text(rest.slice(0, length))
}

/** `class_basename(static::class)` */
const nameOfClass: Native = ({ args }) => {
  const one = oneOf(args[0])
  if (one.is === 'type') return text(one.code.name)
  const said = plainTextOf(one)
  return said === undefined ? unknown : text(said.split(/[\\/]/).at(-1)!)
}

export const phpTexts: Record<string, Native> = {
  ...Object.fromEntries(Object.entries(writings).map(([name, write]) => [name, written(write)])),
  substr: part,
  class_basename: nameOfClass,
  explode: ({ args }) => {
    const [between, whole] = args.map(plainTextOf)
    // `explode(',', 'a,b')` gives exactly two texts; otherwise only a list of strings is known.
    return between && whole !== undefined
      ? list(whole.split(between).map(text))
      : list([shaped({ type: 'string' })], true)
  },
}
