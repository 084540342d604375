/*
 * Gives the results of common methods of texts, lists, maps and request inputs, as the followed
 * program calls them, for several languages at once. The entries of `builtins` work out a result
 * where the values are known, and otherwise fall back to a mere shape, an open list or the value
 * itself. Functions handed to them are followed through the tracer, so what these read or add is
 * noticed, too. Calls on an input also record on it what they show of its type and whether it may
 * be missing. Lists and objects are changed in place, and what was added in doubt is marked as
 * such.
 */
import { isRecord, type JsonObject } from '../../base/record'
import { each } from '../types/basics'
import { waysIn } from './contract'
import { type Call, type Knowledge, methodsOf, type Native } from './natives'
import {
  addTo,
  asOne,
  decided,
  eitherOf,
  hasHole,
  hole,
  isKnown,
  itemsOf,
  keysOf,
  type Located,
  list,
  membersOf,
  object,
  oneOf,
  pathIn,
  plainTextOf,
  shaped,
  sure,
  text,
  textOf,
  unknown,
  type Value,
  wholeIn,
} from './values'

// What texts, lists and maps can do is much the same in all languages, under many names.

const selfOf = ({ self }: Call): Value => self ?? unknown
export const itself: Native = selfOf

/** The list that an `Optional` holds. */
function heldIn(value: Value | undefined): Value[] {
  const one = oneOf(value)
  // A plain list gives nothing here, so that callers can tell an `Optional` from many items and go
  // on with these instead.
  return one.is === 'list' && one.isHeld ? [wholeIn(one)] : []
}

/** The test is followed for each item: it may read parameters of the request. */
export const tested =
  (result: Native): Native =>
  (call) => {
    const [test] = call.args
    if (test?.is === 'function' && call.self) {
      const held = heldIn(call.self)
      const items = held.length > 0 ? held : call.tracer.itemsOf(call.self)
      for (const item of items) call.tracer.call(test, [item], call.module)
    }
    // What the tests answered is dropped: `filter` gives the whole list and `find` its first item,
    // whether or not that would pass.
    return result(call)
  }

/** Whether a list has this text, where we know both as a whole. */
export function contains(all: Value | undefined, one: Value | undefined): Value {
  const wanted = plainTextOf(one)
  // An open list may hold more than we see, so it gives no texts, and the answer stays a boolean
  // of unknown value.
  const texts = all?.is === 'list' && !all.open ? all.items.map(plainTextOf) : []
  const isKnown = one?.is === 'text' && wanted !== undefined && texts.length > 0 && !texts.includes(undefined)
  // `['open', 'closed'].includes(request.body.state)`
  if (one?.is === 'input' && texts.length > 0 && !texts.includes(undefined)) one.input.resembles(text(''))
  const index = isKnown ? texts.indexOf(wanted) : -1
  // Items from the place `sure` on may be missing. With `['a', 'b']` and `sure` 1, `a` is surely
  // there, `b` at place 1 is left undecided, and `c`, at -1, is surely not there.
  const isMaybe = all?.is === 'list' && index >= (all.sure ?? texts.length)
  return isKnown && !isMaybe ? decided(index >= 0) : shaped({ type: 'boolean' })
}

/** Middleware often skips a list of paths: `open.some((start) => path.startsWith(start))`. */
const testedFor =
  (enough: boolean): Native =>
  ({ tracer, self, args: [test], module }) => {
    // Otherwise a single unknown result stands in, which leaves the answer undecided.
    const isAsked = tracer.contract.seen && self?.is === 'list' && !self.open && test?.is === 'function'
    const results = isAsked ? self.items.map((item) => tracer.call(test, [item], module)) : [unknown]
    const said = results.map((one) => (one.is === 'constant' && one.isSure ? one.value : undefined))
    const at = said.indexOf(enough)
    // One deciding item is enough, even beside undecided ones: for `some`, answers of undefined
    // and true give true. That holds only if this item is surely in the list.
    if (at >= 0) {
      const isThere = self?.is === 'list' && at < (self.sure ?? said.length)
      return isThere ? decided(enough) : shaped({ type: 'boolean' })
    }
    // No item decided it, so one undecided answer leaves all open. An empty list has none: `some`
    // gives false and `every` true.
    return said.includes(undefined) ? shaped({ type: 'boolean' }) : decided(!enough)
  }

/** The results for each known item; each stands for any number of items. */
const mapped: Native = ({ tracer, self = unknown, args, module }) => {
  const one = oneOf(self)
  const isList = one.is === 'list'
  const [change = unknown] = args
  const [held] = heldIn(one)
  // The change gets what the `Optional` holds and not the list around it, and its result is
  // wrapped again.
  if (held) return asOne(tracer.call(change, [held], module))
  // What may be there is changed alone; an unknown thing with a `map` is mostly a list.
  if (!isList && /^(?:java|rust)$/.test(module.language)) return tracer.call(change, [self], module)
  const results = tracer.itemsOf(self).map((item) => tracer.call(change, [item], module))
  // Only a list known as a whole gives a whole list. What came from anything else stays open, as
  // it may have more items.
  return list(results, !isList || oneOf(self).is !== 'list' || (oneOf(self) as { open?: boolean }).open)
}

/**
 * The body is followed for what it does, and its results are dropped. The list itself is handed
 * back, so that further calls can be chained.
 */
const forEach: Native = ({ tracer, self = unknown, args, module }) => {
  tracer.itemsOf(self).forEach((item, index) => {
    // `cars.forEach(data::add)` adds each car, and not at a place.
    const place: Value[] = module.language === 'java' ? [] : [{ is: 'constant', value: index }]
    tracer.call(args[0] ?? unknown, [item, ...place], module)
  })
  return self
}

export const reduced: Native = ({ tracer, self = unknown, args, module }) => {
  const [add = unknown, start = unknown] = args
  return tracer.itemsOf(self).reduce((sum, item) => {
    const next = tracer.call(add, [sum, item], module)
    // A step with an unknown result keeps the sum so far, so that it doesn't lose what the steps
    // before it have gathered.
    return isKnown(next) ? next : sum
  }, start)
}

/**
 * Which item would be found is not known, so the first one stands for it, for `last` as well. An
 * empty list gives an unknown value.
 */
export const anItem: Native = ({ tracer, self = unknown }) =>
  heldIn(self)[0] ?? tracer.itemsOf(self)[0] ?? unknown

/** `find(…).orElse(…)`: what is there, or something else. */
const orElse: Native = ({ self, args, tracer, module }) => {
  const other = args[0]
  // Either may be the result, so both are kept. A function, as in `orElseGet`, is followed without
  // arguments, and what it gives is the other value.
  return eitherOf([self && wholeIn(self), other?.is === 'function' ? tracer.call(other, [], module) : other])
}

const orThrow: Native = ({ self = unknown, args, tracer, module }) => {
  const [error] = args
  // The error is recorded as one that may be thrown, and the call still goes on with the value.
  // Only an error that has to be made by a call is recorded here.
  if (error?.is === 'function' || error?.is === 'outside') tracer.thrown.push(tracer.call(error, [], module))
  return wholeIn(self)
}

/** Gives an input of the request the type that the code converts it to. */
export const becomes =
  (schema: JsonObject): Native =>
  ({ args, self }) => {
    // The value is the argument in `int(page)`, and the object itself where the conversion is one
    // of its methods.
    const one = oneOf(args[0] ?? self)
    if (one.is !== 'input') return shaped(schema)
    one.input.becomes(schema)
    // The input itself is handed on, and not just its shape, so that later tests and conversions
    // still reach the same part of the request.
    return one
  }

export const gives =
  (schema: JsonObject): Native =>
  () =>
    shaped(schema)

/**
 * A promise is not told apart from its result: the next function gets the value directly. The one
 * for failures is followed, too, but its result is dropped.
 */
const then: Native = ({ self = unknown, args, tracer, module }) => {
  const [next, failed] = args
  if (failed) tracer.call(failed, [], module)
  return next ? tracer.call(next, [self], module) : self
}

const added: Native = ({ tracer, self = unknown, args }) => {
  const one = oneOf(self)
  if (one.is === 'list') {
    // Has to come before the items are added, as it notes how many were there for sure. With two
    // items, a doubtful `push` sets `sure` to 2; a second one leaves it at that.
    if (!tracer.isCertain) one.sure ??= one.items.length
    addTo(one, args)
  }
  return self
}

/** All that another list has. */
const extended: Native = ({ self = unknown, args, tracer }) => {
  const one = oneOf(self)
  if (one.is === 'list')
    addTo(
      one,
      args.flatMap((other) => tracer.itemsOf(other)),
    )
  return self
}

/** `name[:-3]`, `parts[1..]` */
const part: Native = ({ args: [of, first, last] }) => {
  const one = oneOf(of)
  const [start, end] = [first, last].map((bound) => {
    const number = oneOf(bound)
    return number.is === 'constant' && typeof number.value === 'number' ? number.value : undefined
  })
  // A bound that is given but not known leaves the whole value. Without a last bound, the part
  // goes on to the end.
  if (start === undefined || (last && end === undefined)) return of
  // An item of an open list stands for any number of items: a part of the list is the same.
  if (one.is === 'list') return one.open ? one : list(one.items.slice(start, end))
  const said = plainTextOf(one)
  // For `'cars.py'` with the bounds 0 and -3 this gives `'cars'`: negative bounds count from the
  // end.
  return said === undefined ? of : text(said.slice(start, end))
}

/** Only texts have this method: called on an input of the request, it shows that this is a text. */
const ofText: Native = ({ self }) => {
  const one = oneOf(self)
  if (one.is === 'input') one.input.resembles(text(''))
  return self
}

/**
 * Built while the module loads, so `changedText` and `trimmedStart` have to be function
 * declarations, which are there before their line. `backwards` may be a constant further down,
 * since it is only read when a text is trimmed.
 */
const textWork = {
  toLowerCase: changedText((one) => one.toLowerCase()),
  toUpperCase: changedText((one) => one.toUpperCase()),
  trim: changedText((one) => one.trim()),
  replace: changedText((one, from, to) =>
    from !== undefined && to !== undefined ? one.replace(from, to) : one,
  ),
  ...each('TrimStart lstrip ltrim', changedText(trimmedStart)),
  ...each(
    'TrimEnd rstrip rtrim',
    changedText((one, signs) => backwards(trimmedStart(backwards(one), signs))),
  ),
  ...each(
    'ToLower ToLowerInvariant',
    changedText((one) => one.toLowerCase()),
  ),
}

/**
 * Spreading splits the text by code points, so a sign made of two code units isn't torn apart when
 * it is turned around.
 */
const backwards = (text: string) => [...text].reverse().join('')

/** `'/users'.lstrip('/')` */
function trimmedStart(text: string, signs = ' \t\r\n'): string {
  // The signs are a set and not a prefix: `'//users'` without `'/'` starts at place 2 and gives
  // `'users'`. If nothing but such signs is there, the place is -1 and the text becomes empty.
  const at = [...text].findIndex((sign) => !signs.includes(sign))
  return at < 0 ? '' : [...text].slice(at).join('')
}

export function changedText(change: (text: string, ...args: (string | undefined)[]) => string): Native {
  return ({ self, args }) => {
    const one = textOf(self)
    // Without a known text the value is handed on as it is, so an input of the request stays that
    // input.
    if (one === undefined) return self ?? unknown
    // An argument without a known text arrives as undefined, just like a missing one, so every
    // change has to cope with that: `replace` then keeps the text.
    const made = change(one, ...args.map(textOf))
    // The address that is asked for stays that.
    return self?.is === 'text' && self.isSure && one.startsWith('/') ? sure(made) : text(made)
  }
}

/** What a list has in place of a list within it: `[...known, [last]].flat()` */
function opened(value: Value): Value[] {
  // Opens one level only. An array of which only the shape is known gives a single value in the
  // shape of its items, and anything else stays as it is.
  const one = oneOf(value)
  if (one.is === 'list') return one.items
  const isList = one.is === 'shaped' && one.schema.type === 'array' && isRecord(one.schema.items)
  return [isList ? shaped(one.schema.items as JsonObject) : value]
}

/**
 * The groups are spread into one record: where two of them give the same key, the later one wins.
 */
export const builtins: Knowledge = {
  calls: {
    ...methodsOf(['list', 'any'], {
      ...each('map flatMap Select SelectMany mapMulti', mapped),
      ...each('forEach each ForEach for_each', forEach),
    }),
    ...methodsOf(
      ['list'],
      each(
        'filter sort reverse slice Where OrderBy OrderByDescending ThenBy Skip Take ToList ToArray ToListAsync ToArrayAsync AsEnumerable Distinct iter into_iter iter_mut collect cloned toList sorted limit skip distinct values unique sortBy copy AsQueryable AsNoTracking Include toArray all clone to_vec',
        tested(itself),
      ),
    ),
    ...methodsOf(
      ['list'],
      each(
        'find at shift First FirstOrDefault FirstAsync FirstOrDefaultAsync Single SingleOrDefault SingleAsync SingleOrDefaultAsync Last LastOrDefault Find FindAsync get next findFirst findAny last first firstOrFail findOrFail get_mut getFirst',
        tested(anItem),
      ),
    ),
    ...methodsOf(['list'], {
      ...each('stream parallelStream', ({ self = unknown }: Call) => wholeIn(oneOf(self))),
      flat: ({ self }) => (self?.is === 'list' ? { ...self, items: self.items.flatMap(opened) } : self),
      // `pop` removes nothing here: the code that made the list may be followed again.
      pop: ({ self, args }) => (args.length === 0 ? itemsOf(self).at(-1) : itemsOf(self)[0]),
      reduce: reduced,
      ...each('push add Add', added),
      // In Rust, `append` takes the items out of another list; elsewhere its argument is a single
      // item.
      append: (call) => (call.module.language === 'rust' ? extended(call) : added(call)),
      ...each('extend AddRange addAll', extended),
      concat: ({ self = unknown, args, tracer, module }) => {
        if (module.language === 'rust') {
          // `[base, "/api"].concat()`, `[users(), routes![home]].concat()`
          const parts = tracer.itemsOf(self)
          // A single list among the parts makes the result a list; otherwise the parts are pieces
          // of one path.
          return parts.some((one) => oneOf(one).is === 'list')
            ? list(parts.flatMap((one) => tracer.itemsOf(one)))
            : text(parts.map(pathIn).join(''))
        }
        // Lists among the arguments are opened by one level: `[1].concat([2, 3], 4)` has four
        // items. The list it is called on is left unchanged.
        return list([
          ...tracer.itemsOf(self),
          ...args.flatMap((one) => (one.is === 'list' ? one.items : [one])),
        ])
      },
      join: ({ self = unknown, args, tracer }) => {
        const parts = tracer.itemsOf(self).map(textOf)
        // One part without a known text makes the whole text unknown, and only its type is left.
        return parts.includes(undefined)
          ? shaped({ type: 'string' })
          : text(parts.join(textOf(args[0]) ?? ','))
      },
      ...each('some anyMatch', testedFor(true)),
      ...each('every allMatch', testedFor(false)),
      ...each('Any All any AnyAsync isEmpty is_empty', gives({ type: 'boolean' })),
      indexOf: ({ self, args }) => {
        const found = contains(self, args[0])
        // Where `contains` can't decide, the place is an integer of unknown value. If the text is
        // surely not there, the place is -1.
        if (found.is !== 'constant') return shaped({ type: 'integer' })
        const index = found.value ? itemsOf(self).findIndex((one) => textOf(one) === textOf(args[0])) : -1
        return { is: 'constant', value: index, isSure: true }
      },
      ...each('includes contains Contains', ({ self, args }: Call) => contains(self, args[0])),
      // `request.method in allowed`
      has: ({ self, args, tracer }) => {
        const wanted = plainTextOf(args[0])
        // Pairs of known texts are reported whether or not they are equal, since comparing them is
        // what tells the contract something. The answer is worked out apart from that.
        for (const one of itemsOf(self).map(plainTextOf))
          if (wanted !== undefined && one !== undefined) tracer.contract.compares(wanted, one)
        return contains(self, args[0])
      },
      ...each('size Count CountAsync LongCount len count', gives({ type: 'integer' })),
    }),
    ...methodsOf(['any'], {
      ...each('then', then),
      ...each('catch finally', ({ self, args, tracer, module }) => {
        // The handler is followed for what it does, without the error, and its result is dropped:
        // the value goes on as if nothing had failed.
        if (args[0]) tracer.call(args[0], [], module)
        return self
      }),
      ...each('orElse orElseGet unwrap_or unwrap_or_default unwrap_or_else or', orElse),
      ...each('ok_or ok_or_else map_err', orThrow),
      // `request.queryParam("name").orElseThrow()`
      orElseThrow: (call) => {
        const one = oneOf(call.self)
        // Within a branch that may not be taken, a missing input is not always refused, so there
        // it isn't marked as required.
        if (one.is === 'input' && call.tracer.isCertain) one.input.required = true
        return orThrow(call)
      },
      ...each(
        'unwrap into_inner expect to_owned to_string clone as_str as_ref await into ok cloned ConfigureAwait',
        itself,
      ),
      bind: itself,
      // The first argument is the object to call the function on, and is not one of its
      // parameters. The same goes for `apply`, where the others come as a list.
      call: ({ self = unknown, args, tracer, module }) => tracer.call(self, args.slice(1), module),
      apply: ({ self = unknown, args, tracer, module }) => tracer.call(self, itemsOf(args[1]), module),
    }),
    ...methodsOf(['text'], textWork),
    'text.split': ({ self, args }) => list((textOf(self) ?? '').split(textOf(args[0]) ?? ',').map(text)),
    // `'/{}/items'.format(name)`
    'text.format': ({ self, args, named }) => {
      let count = 0
      // `{}` takes the next argument, `{0}` the one at that place and `{name}` the named one. Only
      // `{}` moves the count on. A value without a known text leaves a hole: `'/{}/items'` gets
      // one called `value`.
      const filled = (textOf(self) ?? '').replace(/\{(\w*)\}/g, (_, name: string) => {
        const value = name === '' ? args[count++] : /^\d/.test(name) ? args[Number(name)] : named.get(name)
        return textOf(value) ?? hole(name || 'value')
      })
      return text(filled)
    },
    '[:]': part,
    // `'admin' in handler.__module__`
    'text.has': ({ self, args }) => {
      // Only a text that is sure decides this, so that no branch is ruled out because of a text
      // that may be another one.
      const part = plainTextOf(args[0])
      return self?.is === 'text' && self.isSure && part !== undefined
        ? decided(self.text.includes(part))
        : shaped({ type: 'boolean' })
    },
    'text.concat': ({ self, args }) => text([self, ...args].map((one) => textOf(one) ?? '').join('')),
    ...methodsOf(
      ['input'],
      each(
        'toString as_str to_string unwrap clone into_inner ToString to_owned validated value as_deref unwrap_or_default',
        itself,
      ),
    ),
    ...methodsOf(
      ['input'],
      each(
        'trim trimStart trimEnd toLowerCase toUpperCase strip lower upper replace replaceAll substring substr charAt match padStart',
        ofText,
      ),
    ),
    // Requests hand out their parts by name.
    ...methodsOf(['input'], {
      ...each('get getFirst getOrDefault getString', ({ self, args, named, module, tracer }) => {
        const one = oneOf(self)
        const name = textOf(args[0])
        if (one.is !== 'input' || name === undefined) return unknown
        const input = one.input.get(name)
        // The default may come by place or by name, as in `get('name', default='')`.
        const usual = args[1] ?? named.get('default')
        // `data.get('name', '')` may be refused afterwards.
        const isNothing = textOf(usual) === '' || (usual?.is === 'constant' && usual.value === null)
        // Has to come before `required` is set to false below: it asks whether nothing has been
        // said about that yet.
        if (isNothing) input.isTested ||= input.required === undefined
        if (usual) input.required = false
        // `data.get('pages', 1)`
        const isWhole = usual?.is === 'constant' && Number.isInteger(usual.value)
        // `request.GET.get('owner', False)`: there, that only stands for nothing.
        const isOfQuery = one.input === tracer.contract.query && !named.has('type')
        // Such a `false` must not make the parameter a boolean, so the default is left out when
        // the type is taken from it.
        const isUnsaid = isOfQuery && usual?.is === 'constant' && usual.value === false
        if (module.language === 'python')
          if (isWhole) input.becomes({ type: 'integer' })
          else if (!isUnsaid) input.resembles(usual)
        // `request.args.get('page', type=int)`: the conversion is named in the call itself.
        const kind = oneOf(named.get('type'))
        if (kind.is === 'outside' && kind.path === 'int') input.becomes({ type: 'integer' })
        return { is: 'input', input }
      }),
      ...each('items entries', ({ self }) => {
        const one = oneOf(self)
        if (one.is !== 'input') return unknown
        one.input.isMap = true
        // One pair stands for any number of them: its key is unknown, and its value is the input
        // for whatever key it may be. So the list is open.
        return list([list([unknown, { is: 'input', input: one.input.any }])], true)
      }),
      keys: ({ self }) => {
        const one = oneOf(self)
        if (one.is === 'input') one.input.isMap = true
        return list([shaped({ type: 'string' })], true)
      },
      ...each('getAll getlist', ({ self, args }) => {
        const one = oneOf(self)
        const name = textOf(args[0])
        if (one.is !== 'input') return unknown
        if (name === undefined) return list([{ is: 'input', input: one.input.any }], true)
        const input = one.input.get(name)
        // Asking for all values of a name shows that it may be repeated, so this replaces the
        // schema the part had before.
        input.schema = { type: 'array', items: { type: 'string' } }
        return list([shaped({ type: 'string' })], true)
      }),
      // A part of it may be a number, and all of it is a text still.
      split: (call) => {
        ofText(call)
        // In Python and Java a part is a new text, so `int(part)` does not reach the input.
        // Elsewhere the input stands for its own parts, and converting one of them does reach it.
        return list(
          [
            /^(?:python|java)$/.test(call.module.language)
              ? shaped({ type: 'string' })
              : (call.self ?? unknown),
          ],
          true,
        )
      },
      ...each('startsWith endsWith startswith endswith', (call: Call) => {
        ofText(call)
        return shaped({ type: 'boolean' })
      }),
      includes: gives({ type: 'boolean' }),
      has: ({ self, args }) => {
        const one = oneOf(self)
        const name = textOf(args[0])
        // `log({ hasToken: headers.has('authorization') })` only looks whether the header is there: no sign-in.
        const isSignIn = name?.toLowerCase() === 'authorization'
        if (one.is === 'input' && name !== undefined && !isSignIn) {
          const part = one.input.get(name)
          // Has to be read before the next line sets `required` to false. A part of which nothing
          // was said counts as tested, and one that was settled before keeps its mark.
          part.isTested = part.required === undefined || part.isTested
          part.required = false
        }
        return shaped({ type: 'boolean' })
      },
    }),
    ...methodsOf(['object'], {
      // `pop` removes nothing here: the code around it may be followed again.
      ...each('get GetValueOrDefault pop', ({ self, args, tracer, module }) => {
        const name = textOf(args[0])
        const one = oneOf(self)
        // `options.get('prefix')`, where the dictionary has no such key
        const isMissing = one.is === 'object' && one.isWhole && name !== undefined && !one.members.has(name)
        // Only an object known as a whole can show that a name is missing. Then the default is the
        // sure result, or null without one.
        if (isMissing) return args[1] ?? { is: 'constant', value: null, isSure: true }
        const found = name === undefined || !self ? undefined : tracer.member(self, name, module)
        // `include(router, prefix=None)`
        const isNothing =
          one.is === 'object' && one.isWhole && found?.is === 'constant' && found.value === null
        // The name is there and holds null, so the default doesn't apply, as in a Python
        // dictionary.
        if (isNothing) return { ...found, isSure: true }
        const isOpen = found?.is === 'text' && hasHole(found.text)
        // Where no member is found, or the name is not known, `each` stands for whatever the
        // object holds.
        const held = found ?? (one.is === 'object' ? one.each : undefined)
        return eitherOf(isOpen ? [args[1], held] : [held, args[1]])
      }),
      ...each('set put Add insert', ({ self, args }) => {
        const one = oneOf(self)
        const name = textOf(args[0])
        if (one.is === 'object' && args[1]) {
          // Without a known name the value has no place, so the object is only marked as one that
          // may have more members.
          if (name === undefined) one.open = true
          else one.members.set(name, args[1])
        }
        return self
      }),
      ...each('items entrySet', ({ self }) => entriesOf(self)),
      ...each('values', ({ self }) => {
        const one = oneOf(self)
        const each = one.is === 'object' && one.each ? [one.each] : []
        // If `each` is there, it stands for any number of values, which makes the list open.
        return list([...membersOf(self).values(), ...each], each.length > 0)
      }),
      ...each('keys keySet', ({ self }) => list(keysOf(self))),
      update: ({ tracer, self, args, named }) => {
        const one = oneOf(self)
        if (one.is !== 'object') return undefined
        const more = oneOf(args[0])
        for (const [name, value] of [...membersOf(more), ...named]) {
          // Has to be asked before `keep`, which puts the name there. A name that was there before
          // stays sure even if the other object may lack it.
          const isNew = !one.members.has(name)
          keep({ tracer }, one, name, value)
          if (isNew && more.is === 'object' && more.optional?.has(name))
            one.optional = new Set([...(one.optional ?? []), name])
        }
        // What stands for any member is taken over only by an object without members of its own.
        // Otherwise the object is marked as open, as it is after an update from something unknown.
        if (more.is === 'object' && more.each && one.members.size === 0) one.each = more.each
        else if (args[0] && (more.is !== 'object' || more.each || more.open)) one.open = true
        return undefined
      },
    }),
    ...each('str String', ((call) => {
      const said = textOf(call.args[0])
      return said === undefined ? becomes({ type: 'string' })(call) : text(said)
    }) as Native),
    // `(c, next) => jwt({ secret })(c, next)`: a guard that is only made when the request comes.
    'sign-in': ({ tracer, data }) => {
      for (const one of waysIn(data)) tracer.contract.signedInBy(one)
      return unknown
    },
  },
  members: {
    ...methodsOf(
      ['list', 'text'],
      each('length Length Count count', () => shaped({ type: 'integer' })),
    ),
  },
}

export const entriesOf = (value: Value | undefined): Value => {
  // Relies on `keysOf` and `membersOf` giving the same order, since keys and members are paired by
  // place: `{ a: 1 }` gives `[['a', 1]]`.
  const keys = keysOf(value)
  return list([...membersOf(value).values()].map((member, index) => list([keys[index]!, member])))
}

/** What is put there on some ways alone may be missing. */
export function keep(
  { tracer }: Pick<Call, 'tracer'>,
  one: Located<'object'>,
  name: string,
  value: Value,
): void {
  // More doubts than the object has itself mean that this may not happen. With 1 against 0, a new
  // name becomes optional; with 1 against 1, the value is put there for sure.
  const isSure = tracer.doubts <= (one.doubts ?? 0)
  if (isSure) one.optional?.delete(name)
  else if (!one.members.has(name)) one.optional = new Set([...(one.optional ?? []), name])
  // In doubt, the earlier value stays possible beside the new one. This comes after the test
  // above, which has to see whether the name was there before.
  one.members.set(name, isSure ? value : eitherOf([value, one.members.get(name)]))
}

/** An object with the members of all; one that we don't know leaves it open. */
export function mergedObject(values: readonly Value[]): Located<'object'> {
  const merged = object([])
  for (const value of values) {
    const one = oneOf(value)
    if (one.is === 'object') {
      for (const [name, member] of one.members) {
        // A name that any of the objects surely has is sure in the result. Merging `a` with an
        // optional `a` and an optional `b` leaves only `b` optional.
        if (!one.optional?.has(name)) merged.optional?.delete(name)
        else if (!merged.members.has(name)) merged.optional = new Set([...(merged.optional ?? []), name])
        // The last value wins here, whereas for the type below the first known one is kept.
        merged.members.set(name, member)
      }
      if (one.open) merged.open = true
      merged.type ??= one.type
    } else if (one.is === 'instance') merged.type ??= one.typed
    else merged.open = true
  }
  return merged
}
