/*
 * Tells what calls of Python's builtins and of common packages give, as values that may be known
 * only in part. `pythonLibrary` maps the dotted path of a call or a member to a function that gets
 * the receiver, the arguments and the tracer. Subscripted types such as `list[User]` go through
 * the same table, under paths that end in `[]`, so types and data share one form. State lives in
 * the values themselves: some entries change a dictionary or an input in place, for whatever reads
 * it later, while others return copies.
 */
import { named as namedType, type TypeCode } from '../code'
import { becomes, entriesOf } from '../program/builtins'
import { basicSchema } from '../program/holding'
import type { Call, Knowledge, Native } from '../program/natives'
import { Shape } from '../program/shape'
import {
  constant,
  eitherOf,
  hole,
  isKnown,
  itemsOf,
  keysOf,
  type Located,
  list,
  membersOf,
  object,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  sure,
  text,
  textOf,
  unknown,
  type Value,
} from '../program/values'
import { saidInExamples } from '../settings-files'
import { boolean, each, format, integer, number, string } from '../types/basics'
import { orNull } from '../types/combined'
import { schemasOf } from '../types/schemas'
import { methodCalls } from './python-methods'
import { choicesIn } from './python-options'
import { isOfType } from './python-types'

/** `str` in `list[str]` */
export function basic(value: Value = unknown): Value {
  // Only an outside value without data is looked up as the name of a type; with data it stands for
  // something a call has made. A name that `basicSchema` has no answer for comes back unchanged,
  // as does a class of the program.
  const schema = value.is === 'outside' && !value.data ? basicSchema(value.path, 'python') : undefined
  return schema ? shaped(schema) : value
}

/** `OrderedDict([('count', 1), ('results', data)])` */
const pairsIn = (value: Value | undefined): [string, Value][] =>
  itemsOf(value).flatMap((pair): [string, Value][] => {
    const [name, of] = itemsOf(pair)
    // A pair without a readable name or without a second item is dropped here. `dictionary` picks
    // up the pairs with unreadable names on its own, through `isUnnamed`.
    const key = plainTextOf(name)
    return key !== undefined && of ? [[key, of]] : []
  })

/** `{'wheels': 4}`, which has no other keys: `list(counts)` */
const isWholeMap = (value: Value): boolean =>
  value.is === 'object' &&
  value.members.size > 0 &&
  !(value.type ?? value.each ?? value.like ?? value.keys ?? value.optional ?? value.open)

/** A pair whose name only the running program knows. */
const isUnnamed = (pair: Value): pair is Located<'list'> =>
  pair.is === 'list' && pair.items.length === 2 && plainTextOf(pair.items[0]) === undefined

/**
 * Gives the one value that stands for all entries of a dictionary with computed keys. A single
 * named member is enough to rule it out, and `object.keys` and `object.items` then list the named
 * members instead.
 */
const eachIn = (value: Value | undefined): Value | undefined => {
  const one = oneOf(value)
  return one.is === 'object' && one.members.size === 0 && isKnown(one.each) ? one.each : undefined
}

/**
 * The cases are tried in order: what was sent, a copy of a dictionary with computed keys, a value
 * with a schema or a class, and only then members put together from pairs. Named arguments come
 * last in that list, so they replace pairs of the same name, as in Python.
 */
const dictionary: Native = ({ args, named }) => {
  if (args[0]?.is === 'input') return args[0]
  // `dict(by_owner)` is a copy.
  const copied = oneOf(args[0])
  // The spread makes an object of its own, so setting `each` or `open` on the copy later leaves
  // the original as it was.
  if (copied.is === 'object' && copied.each && named.size === 0) return { ...copied }
  // `dict(serializer.data)`
  const isMade = /^(?:shaped|instance)$/.test(copied.is) || Shape.in(copied) !== undefined
  if (isMade && named.size === 0) return args[0]!
  // Here only the named arguments can be listed. A made value is kept under `like` and the object
  // stays closed; for an unknown one `open` says that there may be more: `dict(unknown, page=1)`
  // has `page` and is open.
  if (args[0] && (isMade || !isKnown(copied)))
    return { ...object([...named]), ...(isMade && { like: [copied] }), open: !isMade } as Value
  // The argument is read as a list of pairs only if it has no members of its own.
  const pairs = membersOf(args[0]).size > 0 ? [...membersOf(args[0])] : pairsIn(args[0])
  const others = itemsOf(args[0]).flatMap((pair) => (isUnnamed(pair) ? [pair.items[1]] : []))
  const made = object([...pairs, ...named])
  // `dict(filter(lambda pair: pair[1] is not None, order.items()))`
  const isSifted = pairs.length > 0 && copied.is === 'list' && copied.open
  // An open list doesn't promise that each of its pairs is there, so the names found in it become
  // optional. Names that only the call itself gives stay required.
  if (isSifted) made.optional = new Set(pairs.map(([name]) => name))
  if (others.length === 0) return made
  // Beside a named member, computed ones only mark the object as open and their values aren't
  // kept. Without one, their union becomes `each`: `[(a, 1), (b, 2)]` gives no members and an
  // `each` of 1 or 2.
  return made.members.size > 0 ? { ...made, open: true } : { ...made, each: eitherOf(others) }
}

/** `partial(app.register_blueprint, api)` is that function with a part of what it takes. */
const partly = 'functools.partially'
/**
 * The whole call is kept as data under its own path. Calling the result then finds `partially` in
 * the table, and `behindPartial` can look at the function without calling it.
 */
const partial: Native = (call) => outside(partly, { data: call })

/** A function that has got a part of what it takes: it asks for the rest, and needn't be given what has a name. */
export function behindPartial(value: Value): Value {
  if (value.is !== 'outside' || value.path !== partly) return value
  const { args, named } = value.data as Call
  // The inner partial is taken off first, so that each layer cuts its arguments from what the one
  // below has left.
  const to = behindPartial(oneOf(args[0]))
  if (to.is !== 'function') return to
  // The first argument is the function itself: `partial(find, session, limit=5)` has two
  // positional ones, so `slice(1)` drops one parameter. `limit` stays in the list, since a later
  // call may still give it, but gets a placeholder as default if it had none, which makes it
  // optional.
  const parameters = to.code.parameters
    .slice(args.length - 1)
    .map((one) =>
      named.has(one.name) ? { ...one, value: one.value ?? { is: 'other' as const, parts: [] } } : one,
    )
  // Only this copy has fewer parameters; other uses of the same function keep the full list.
  return { ...to, code: { ...to.code, parameters } }
}

const partially: Native = ({ tracer, data, args, named, module, line }) => {
  const { args: given, named: givenNames } = data as Call
  const [to = unknown, ...first] = given
  // Earlier arguments come first, and a name given again replaces the earlier one because it is
  // set last: `partial(f, 1, size=5)(2, size=9)` calls `f` with 1, 2 and a `size` of 9.
  const all = { args: [...first, ...args], named: new Map([...givenNames, ...named]) }
  return tracer.invoke(to, { tracer, module, line, self: undefined, types: [], ...all })
}

/** `type('Users', (ListModelMixin, GenericViewSet), {'queryset': users})` makes a class. */
const classOf: Native = ({ args: [name, bases, own], module, line, tracer }) => {
  // `type(order)`
  const typed = name?.is === 'object' ? name.type : name?.is === 'instance' ? name.typed : undefined
  // With one argument `type()` asks for the class of a value; with bases it makes a new class, so
  // the lookup is skipped.
  const meaning = typed && !bases ? tracer.meanings.of(typed) : undefined
  if (meaning?.is === 'defined')
    return { is: 'type', code: meaning.code, module: meaning.module, statics: new Map() }
  if (!own) return unknown
  // A base known only by its path is cut to the last part, `mixins.ListModelMixin` to
  // `ListModelMixin`. Bases that are neither a class nor such a path are left out.
  const above = itemsOf(bases).flatMap((one) => {
    const known = one.is === 'type' ? one.code.name : one.is === 'outside' ? one.path.split('.').at(-1) : ''
    return known ? [namedType(known)] : []
  })
  // The fields and methods stay empty because what the dictionary holds is reached through
  // `statics`. The class starts and ends on the line of the call.
  const code: TypeCode = {
    sort: 'class',
    name: plainTextOf(name) ?? 'type',
    parameters: [],
    bases: above,
    fields: [],
    methods: [],
    inner: [],
    marks: [],
    line,
    lastLine: line,
  }
  return { is: 'type', code, module, statics: new Map(membersOf(own)) }
}

/** Names of headers and cookies are the same in most installations: those of an example will do. */
const isNameOfPart = /HEADER|COOKIE/

/** A setting that whoever runs the program has to choose. */
function withoutDefault({ program }: Call['tracer'], name: Value | undefined): Value {
  const key = textOf(name) ?? 'value'
  // Where the examples say nothing of a header or cookie, or the name is another one, the setting
  // becomes a hole that bears its name.
  return text((isNameOfPart.test(key) && saidInExamples(program.settings, key)) || hole(key))
}

/**
 * `each` puts one function under several paths that are separated by spaces. An entry further down
 * replaces an earlier one with the same path, which also goes for those that `methodCalls` brings
 * in.
 */
export const pythonLibrary: Knowledge = {
  calls: {
    'functools.partial': partial,
    [partly]: partially,
    'functools.wraps': ({ args }) => outside('functools.wraps()', { self: oneOf(args[0]) }),
    'functools.wraps()': ({ self, args: [wrapper] }) =>
      wrapper?.is === 'function' && self?.is === 'function' ? { ...wrapper, wraps: self } : wrapper,
    // `api_prefix: str = Field('/api', env='API_PREFIX')`
    ...each('pydantic.Field dataclasses.field', (({ tracer, module, args, named }) => {
      // The factory is called, without arguments, only when there is neither a positional nor a
      // named default.
      const make = named.get('default_factory')
      return args[0] ?? named.get('default') ?? (make ? tracer.call(make, [], module) : unknown)
    }) as Native),
    // What a settings file says unless the environment does.
    ...each(
      'decouple.config environ.Env() environ.Env().str environ.Env().bool environs.Env() environs.Env().str environs.Env().bool starlette.config.Config()',
      (({ args: [name, usual], named, tracer }) =>
        named.get('default') ?? usual ?? withoutDefault(tracer, name)) as Native,
    ),
    ...each(
      'os.getenv os.environ.get',
      (({ args: [name, usual], tracer }) => usual ?? withoutDefault(tracer, name)) as Native,
    ),
    ...each('int', becomes(integer)),
    // `float(data.get('price', 0))`
    float: (call) => {
      // The default 0 may have made the input an integer, though `float` shows that fractions fit
      // too. Its schema is therefore widened before `becomes` sees it, unless the input is
      // declared.
      const one = oneOf(call.args[0])
      if (one.is === 'input' && !one.input.isDeclared && one.input.schema?.type === 'integer')
        one.input.schema = { ...one.input.schema, ...number }
      return becomes(number)(call)
    },
    // `bool(request.GET.get('all'))` holds for any text of an address, also for `false`.
    bool: (call) => {
      // An input from the query isn't turned into a boolean itself, only the result of the call is
      // one. Inputs from elsewhere go through `becomes`.
      const one = oneOf(call.args[0])
      const { members } = call.tracer.contract.query
      return one.is === 'input' && [...members.values()].includes(one.input)
        ? shaped(boolean)
        : becomes(boolean)(call)
    },
    // Types are values here: `response_model=list[User]`.
    ...each('list[] List[] typing.List[] set[] Sequence[] typing.Sequence[]', (({ args }) =>
      list(args.map(basic), true)) as Native),
    ...each('Annotated[] typing.Annotated[] RootModel[] pydantic.RootModel[]', (({ args }) =>
      basic(itemsOf(args[0])[0] ?? args[0])) as Native),
    ...each('Optional[] typing.Optional[]', (({ args, tracer }) =>
      shaped(orNull(schemasOf(tracer).ofValue(basic(args[0]))))) as Native),
    ...each('cast typing.cast', (({ args }) => args[1]) as Native),
    ...each('Union[] typing.Union[]', (({ args }) => eitherOf(itemsOf(args[0]))) as Native),
    ...each('Literal[] typing.Literal[]', (({ args: [said = unknown] }) =>
      shaped(choicesIn(said.is === 'list' ? said : list([said])))) as Native),
    ...each('dict[] Dict[] typing.Dict[]', (({ args }) => ({
      is: 'object',
      members: new Map(),
      each: basic(itemsOf(args[0]).at(-1)),
    })) as Native),
    // `if len(args) == 1`, where `*args` is all that a function was given
    len: ({ args: [of] }) =>
      of?.is === 'list' && of.isTuple && !of.open
        ? { is: 'constant', value: of.items.length, isSure: true }
        : shaped(integer),
    // `min(request.args.get('many', 10, type=int), 100)`
    ...each('min max', (({ args }) =>
      args.length > 1 && args.some((one) => one.is === 'constant' && Number.isInteger(one.value))
        ? shaped(integer)
        : undefined) as Native),
    ...each('dict OrderedDict collections.OrderedDict', dictionary),
    'dict of some': (call) => {
      // The members come from `dictionary`, but each is marked as optional. A result that is no
      // object, such as an input, is passed on unchanged.
      const made = dictionary(call)
      return made?.is === 'object' ? { ...made, optional: new Set(made.members.keys()) } : made
    },
    // `by_owner.setdefault(car.owner_id, []).append(car)`
    // Of a dictionary with computed keys, these stand for any number of them.
    'object.keys': ({ self }) => (eachIn(self) ? list([shaped(string)], true) : list(keysOf(self))),
    'object.items': ({ self }) => {
      const one = eachIn(self)
      return one ? list([list([shaped(string), one])], true) : entriesOf(self)
    },
    'object.setdefault': ({ self, args: [key, usual = unknown] }) => {
      // The value returned is the very one that is stored, so that `.append(car)` on it changes
      // what the dictionary holds.
      const one = oneOf(self)
      if (one.is !== 'object') return undefined
      const name = plainTextOf(key)
      const known = name === undefined ? one.each : one.members.get(name)
      if (known) return known
      // A readable key becomes a member. A computed one sets `each` if there are no members yet,
      // and otherwise only marks the dictionary as open, as `each` stands for dictionaries without
      // named members.
      if (name !== undefined) one.members.set(name, usual)
      else if (one.members.size === 0) one.each = usual
      else one.open = true
      return usual
    },
    'collections.defaultdict': ({ args: [make], tracer, module }) => {
      const one = oneOf(make)
      const kind = one.is === 'outside' ? one.path : ''
      // `int` isn't called but stands for an integer, and for `dict` an empty object is stored
      // whatever the call gives. What another factory returns becomes `each`, one value for all
      // keys; without a factory there is no `each`.
      const usual = kind === 'int' ? shaped(integer) : make && tracer.call(make, [], module)
      return { ...object([]), ...(usual && { each: kind === 'dict' ? object([]) : usual }) }
    },
    type: classOf,
    // `data = request.data.copy()` is still what was sent.
    ...each('input.copy input.dict input.to_dict', (({ self }) => self) as Native),
    ...each('copy.copy copy.deepcopy', (({ args }) => args[0]) as Native),
    ...each('list tuple set frozenset sorted reversed', (({ args: [all = list([])] }) =>
      isWholeMap(all) ? list(keysOf(all)) : all) as Native),
    map: ({ args: [change = unknown, ...lists], tracer, module }) =>
      list(tracer.itemsOf(lists[0] ?? unknown).map((item) => tracer.call(change, [item], module))),
    // `filter(None, parts)` leaves out what is nothing.
    filter: ({ args: [test, over = unknown], tracer }) => {
      // Constants such as 0 or None and the empty text are nothing. An unknown value isn't, so it
      // stays in the list.
      const isNothing = (one: Value) => (one.is === 'constant' ? !one.value : one.is === 'text' && !one.text)
      const items = tracer.itemsOf(over)
      const isPlain = test?.is === 'constant' && test.value === null
      // With None the outcome can be told: `filter(None, ['a', '', 'b'])` is a closed list of two.
      // A test function isn't run, so all items stay and the list is open, which `dictionary`
      // later reads as optional names.
      return list(isPlain ? items.filter((one) => !isNothing(one)) : items, !isPlain)
    },
    // Each member of an enumeration is another one.
    'enum.auto': ({ line }) => ({ is: 'constant', value: line, isSure: true }),
    ...each('enumerate', (({ args, tracer }) =>
      list(tracer.itemsOf(args[0] ?? unknown).map((item) => list([shaped(integer), item])))) as Native),
    ...each('datetime.datetime.now datetime.datetime.utcnow datetime.now datetime.utcnow', () =>
      shaped(format('date-time')),
    ),
    ...each('uuid.uuid4', () => shaped(format('uuid'))),
    ...each('any.isoformat any.humanize any.strftime', () => shaped(string)),
    'any.format': ({ self }) => self ?? unknown,
    isinstance: ({ tracer, args: [one, type] }) => isOfType(tracer, one, type),
    ...methodCalls,
    print: () => constant(null),
  },
  members: {
    ...each('type.__name__ function.__name__', (self: Value) =>
      self.is === 'type' || self.is === 'function' ? text(self.code.name) : unknown,
    ),
    'function.__module__': (self) => {
      // The name is read from the scope of the module that the function belongs to, and counts
      // only if it is a text that isn't empty.
      const name = self.is === 'function' && plainTextOf(self.scope.module.scope.names.get('__name__'))
      return name ? sure(name) : unknown
    },
    // `order.created_at.timestamp` of Arrow, and the parts of a day
    ...each('column.timestamp shaped.timestamp', (self: Value) =>
      /^date/.test(`${(Shape.in(self)?.schema ?? (self.is === 'shaped' ? self.schema : {})).format}`)
        ? shaped(integer)
        : undefined,
    ),
    // `Version.V2.value`
    ...each('text.value constant.value', (self: Value) => self),
    'flask_sqlalchemy.SQLAlchemy().Model.query': (self) => ({ is: 'outside', path: 'sql.Query', data: self }),
  },
}
