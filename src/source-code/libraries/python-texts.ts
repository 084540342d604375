/*
 * Carries out Python's operators and text methods on values as far as their content is known.
 * Known texts yield new texts; otherwise the result falls back to a bare type, to `unknown`, or to
 * `undefined` where the call is left undecided. Operators also teach: an input that is divided or
 * subtracted is marked as a number. Helpers such as `changed` and `tested` wrap plain string
 * functions, and `pythonTexts` ties them to the names of the calls.
 */
import { joined } from '../program/links/paths'
import { type Call, type Knowledge, methodsOf, type Native } from '../program/natives'
import { Shape } from '../program/shape'
import {
  addTo,
  allOf,
  decided,
  eitherOf,
  list,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  text,
  textOf,
  unknown,
  type Value,
} from '../program/values'
import { each } from '../types/basics'

/** What texts can do; one with holes keeps them. */
const changed =
  (change: (text: string, ...args: (string | undefined)[]) => string): Native =>
  ({ self, args }) => {
    // A value that cannot be read as text is passed on unchanged. Arguments that cannot be read
    // reach `change` as `undefined`, so each change has to cope with that.
    const one = textOf(self)
    return one === undefined ? (self ?? unknown) : text(change(one, ...args.map(textOf)))
  }

/**
 * `marks` is a set of characters and not a prefix: stripping `xy` from `xyabcx` leaves `abc`. The
 * bounds never cross, so a text made of marks alone ends empty.
 */
const without = (one: string, marks = ' \n\t\r', isStart: boolean, isEnd: boolean): string => {
  let [start, end] = [0, one.length]
  while (isStart && start < end && marks.includes(one[start]!)) start++
  while (isEnd && end > start && marks.includes(one[end - 1]!)) end--
  return one.slice(start, end)
}

/** A number, or a path below another one. */
const divided: Native = ({ args }) => {
  const [left, right] = args.map(plainTextOf)
  const isPath = args.some((one) => oneOf(one).is === 'text')
  // Both sides must be known for a path; if one is a text and the other is not known, the result
  // is `unknown` and not a number.
  if (isPath && left !== undefined && right !== undefined)
    return text(`${left.startsWith('/') ? '/' : ''}${joined('', `${left}/${right}`) ?? ''}`)
  // `project.folder / filename`: what is divided says whether both are numbers.
  const isNumber = /^(?:input|constant)$/.test(oneOf(args[0]).is)
  for (const one of isNumber ? args.map(oneOf) : [])
    if (one.is === 'input') one.input.becomes({ type: 'number' })
  return isPath ? unknown : shaped({ type: 'number' })
}

/** A number, or a set without what another one has. */
const taken: Native = ({ args }) => {
  const [left, right] = args.map(oneOf)
  if (left?.is !== 'list') {
    for (const one of [left, right]) if (one?.is === 'input') one.input.becomes({ type: 'number' })
    return shaped({ type: 'number' })
  }
  // `['a', 'b'] - ['b']` leaves `['a']`. Items without a plain text are looked up as an empty
  // text, so two unknown items are not taken for equal. If the right side is no list, nothing is
  // removed.
  const others = new Set(right?.is === 'list' ? right.items.map(plainTextOf) : [])
  return list(
    left.items.filter((one) => !others.has(plainTextOf(one) ?? '')),
    left.open,
  )
}

/** What is left of a number, or a text whose gaps are filled: `template % url` */
const rest: Native = ({ args }) => {
  const [left, right] = args.map(oneOf)
  const isText = left?.is === 'text' || (left?.is === 'shaped' && left.schema.type === 'string')
  if (isText || right?.is === 'list') return shaped({ type: 'string' })
  // `7 % 2` is an integer, `7 % 1.5` a number; a right side that is not known counts as a number,
  // the wider type.
  return shaped({ type: right?.is === 'constant' && Number.isInteger(right.value) ? 'integer' : 'number' })
}

/** What a rule is that asks for two others: `IsGuest & IsReadOnly`. */
export const bothRules = 'python.&'

/**
 * Every possible value of both sides must be a class or something from outside to count as a pair
 * of rules; otherwise the result may be either side.
 */
const together: Native = ({ args }) =>
  args.every((one) => allOf(one).every(({ is }) => is === 'type' || is === 'outside'))
    ? outside(bothRules, { args })
    : eitherOf(args)

/** Whether a text begins or ends with another one, or one of several, where all are known. */
const tested =
  (fits: (one: string, mark: string) => boolean): Native =>
  ({ self, args }) => {
    const one = plainTextOf(self)
    const said = oneOf(args[0])
    // `name.endswith(('.png', '.jpg'))` passes several marks as a list. A single unknown one
    // leaves the answer a plain boolean, even if another would fit.
    const marks = (said.is === 'list' ? said.items : [said]).map(plainTextOf)
    if (self?.is !== 'text' || one === undefined || marks.includes(undefined))
      return shaped({ type: 'boolean' })
    return decided(marks.some((mark) => fits(one, mark!)))
  }

/** What text a column or an input holds, nobody knows; what is made of it is one, too. */
const stillText: Native = ({ self }) => {
  const one = oneOf(self)
  // The type may be a list such as `['string', 'null']`, hence the flattening. Dates are strings
  // in a schema, but `replace` on a date gives a date, so these are left undecided.
  const { type, format } = (one.is === 'shaped' ? one.schema : Shape.in(one)?.schema) ?? {}
  return [type].flat().includes('string') && !/^date/.test(`${format}`)
    ? shaped({ type: 'string' })
    : undefined
}

export const pythonTexts: Knowledge = {
  calls: {
    ...methodsOf(
      ['column', 'field', 'shaped'],
      each(
        'lower upper title capitalize casefold swapcase strip lstrip rstrip replace removeprefix removesuffix zfill ljust rjust center',
        stillText,
      ),
    ),
    '/': divided,
    '-': taken,
    '&': together,
    '%': rest,
    'text.strip': changed((one, marks) => without(one, marks, true, true)),
    'text.lstrip': changed((one, marks) => without(one, marks, true, false)),
    'text.rstrip': changed((one, marks) => without(one, marks, false, true)),
    ...each(
      'text.lower text.casefold',
      changed((one) => one.toLowerCase()),
    ),
    'text.upper': changed((one) => one.toUpperCase()),
    ...each(
      'text.title text.capitalize',
      changed((one) => one.replace(/^./, (first) => first.toUpperCase())),
    ),
    'text.replace': changed((one, from, to) => (from && to !== undefined ? one.replaceAll(from, to) : one)),
    'text.removeprefix': changed((one, start) =>
      start && one.startsWith(start) ? one.slice(start.length) : one,
    ),
    'text.removesuffix': changed((one, end) => (end && one.endsWith(end) ? one.slice(0, -end.length) : one)),
    'list.insert': ({ self, args }) => {
      // The first argument is the position, which is dropped; the rest is added to the list
      // itself, so later reads of it see the item.
      const one = oneOf(self)
      if (one.is === 'list') addTo(one, args.slice(1))
      return unknown
    },
    ...each('list.index text.index text.find', ({ self, args }: Call) => {
      const [of, wanted] = [oneOf(self), plainTextOf(args[0])]
      if (wanted === undefined) return unknown
      // A miss is the constant -1, while a value that cannot be read at all gives `unknown`.
      const at =
        of.is === 'list'
          ? of.items.findIndex((one) => plainTextOf(one) === wanted)
          : plainTextOf(of)?.indexOf(wanted)
      return at === undefined ? unknown : { is: 'constant', value: at }
    }),
    'text.rsplit': ({ self, args: [mark, most] }) => {
      const said = plainTextOf(mark)
      const parts = said ? plainTextOf(self)?.split(said) : undefined
      if (!parts) return undefined
      // `'a.b.c'.rsplit('.', 1)` cuts three parts at 2: `c` is split off and the rest is joined
      // again to `a.b`. Without a limit the cut is at 0 and nothing is joined. The lower bound
      // matters because a negative start would count from the end.
      const last = parts.splice(Math.max(0, parts.length - Number(textOf(most) ?? parts.length)))
      return list([...(parts.length > 0 ? [parts.join(said)] : []), ...last].map(text))
    },
    'text.startswith': tested((one, mark) => one.startsWith(mark)),
    'text.endswith': tested((one, mark) => one.endsWith(mark)),
    // `'/'.join(parts)`
    'text.join': ({ self, args, tracer }) => {
      // One part that cannot be read makes the whole a string of unknown content.
      const parts = tracer.itemsOf(args[0] ?? unknown).map(textOf)
      return parts.includes(undefined) ? shaped({ type: 'string' }) : text(parts.join(textOf(self) ?? ''))
    },
    'text.partition': ({ self, args }): Value => {
      const [one, mark] = [self, args[0]].map(plainTextOf)
      // `'a=b=c'` parted at `=` gives `a`, `=` and `b=c`. Without a match the text is followed by
      // two empty ones, so unpacking into three names works either way.
      const at = mark ? (one?.indexOf(mark) ?? -1) : -1
      if (one === undefined || !mark) return unknown
      return list(
        at < 0
          ? [text(one), text(''), text('')]
          : [text(one.slice(0, at)), text(mark), text(one.slice(at + mark.length))],
      )
    },
  },
}
