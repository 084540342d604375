import type { Type } from '../code'
import { askedBeside } from '../program/asked-beside'
import { becomes } from '../program/builtins'
import { valueOfData } from '../program/data'
import { type Call, type Knowledge, methodsOf, type Native } from '../program/natives'
import { isVague } from '../program/vague'
import {
  decided,
  eitherOf,
  errorFound,
  hasHole,
  hole,
  holes,
  list,
  membersOf,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  shaped,
  sure,
  takeWhole,
  text,
  textOf,
  texts,
  unknown,
  type Value,
} from '../program/values'
import { boolean, each, format, integer, number, string } from '../types/basics'
import { goInjection } from './go-injection'

/** `fmt.Sprintf("/%s/users", base)` */
const formatted: Native = ({ args }) => {
  const pattern = textOf(args[0])
  if (pattern === undefined) return shaped(string)
  const rest = args.slice(1).map((one) => {
    const part = pathIn(one)
    // What has no name of its own need not be a path.
    return part === hole('path') ? hole('value') : part
  })
  const made = pattern.replace(/%[+#]?[svdq]/g, () => rest.shift() ?? hole('value'))
  const isSure = args.slice(1).every((one) => one.is === 'text' && one.isSure)
  return isSure && args.length > 1 ? sure(made) : text(made)
}

/** What reads a value from a text: the value that is handed over says what it is. */
const decoded =
  (source: (call: Call) => Value | undefined): Native =>
  (call) => {
    const from = oneOf(source(call))
    const into = call.args.at(-1)
    readBody(call, from)
    if (from.is === 'input' && into) readInto(from, into)
    if (from.is === 'text' && into) fillFrom(from.text, oneOf(into))
    return unknown
  }

/** A body of unknown type is taken for JSON when it is decoded. */
function readBody({ tracer: { contract } }: Call, from: Value): void {
  const isBody = from.is === 'input' && from.input === contract.body
  if (isBody && contract.bodyTypes.size === 0) contract.bodyAs('application/json')
}

/** `key, _ := json.Marshal(route)`: keys of tables may be whole values, which others read from there again. */
function fillFrom(written: string, into: Value): void {
  if (into.is !== 'object' || written.length > mostWritten) return
  try {
    const read = valueOfData(JSON.parse(written), sure)
    if (read.is === 'object') for (const [name, value] of read.members) into.members.set(name, value)
  } catch {
    // A text with other things in it than JSON says nothing of the value.
  }
}
const mostWritten = 10_000

/** What a value is in JSON, where all of it is known. */
function dataOf(value: Value | undefined, depth = 0): unknown {
  const one = oneOf(value)
  if (depth > 5) return undefined
  if (one.is === 'text') return one.text
  if (one.is === 'constant') return one.value
  // `add(path, nil)`, where a list is asked for: all that is known of it is what might be in it.
  if (one.is === 'list' && one.open && one.items.every((item) => item.is === 'instance')) return []
  const parts =
    one.is === 'list' && !one.open
      ? one.items.map((item) => dataOf(item, depth + 1))
      : one.is === 'object'
        ? [...one.members.values()].map((item) => dataOf(item, depth + 1))
        : [undefined]
  if (parts.includes(undefined)) return undefined
  return one.is === 'object'
    ? Object.fromEntries([...one.members.keys()].map((name, index) => [name, parts[index]]))
    : parts
}

/** `[]rune`, `[]byte` */
const isLetters = (one: Value): boolean =>
  one.is === 'list' || (one.is === 'instance' && (one.typed.type.is === 'list' || isBytes(one.typed.type)))
const isBytes = (type: Type): boolean => type.is === 'named' && type.name === '[]byte'

/** `string(written)`, `string(status)` */
const asText: Native = ({ tracer, args: [value = unknown] }) => {
  const one = oneOf(value)
  const meaning = one.is === 'instance' ? tracer.meanings.of(one.typed) : undefined
  if (meaning?.is === 'defined' && meaning.code.sort === 'enum') {
    const choices = meaning.code.fields.map((field) =>
      field.value?.is === 'text' ? field.value.value : undefined,
    )
    return shaped(choices.includes(undefined) ? string : { ...string, enum: choices })
  }
  const data = one.is === 'outside' && one.path === 'json.text' ? dataOf(one.data as Value) : undefined
  if (data !== undefined) return text(JSON.stringify(data))
  if (isLetters(one)) return shaped(string)
  // `string(pem.EncodeToMemory(block))`
  return one.is === 'outside' && one.data === undefined && one.path.endsWith('()') ? shaped(string) : value
}

/** The request address, if it has path parameters. */
const isAddress = (one: Value | undefined): boolean =>
  one?.is === 'text' && one.isSure === true && hasHole(one.text)

/** `path.Base(r.URL.Path)` */
const ending: Native = ({ tracer, args }) => {
  if (isAddress(oneOf(args[0]))) tracer.contract.isTakenApart = true
  return shaped(string)
}

/** `strings.SplitN(key, " ", 2)` */
const splitAt: Native = ({ tracer, args: [value, at, most] }) => {
  const one = oneOf(value)
  if (isAddress(one)) tracer.contract.isTakenApart = true
  if (one.is === 'input') return list([one], true)
  const written = plainTextOf(value)
  const sign = plainTextOf(at)
  if (written === undefined || !sign) return unknown
  const parts = written.split(sign)
  const count = Number(textOf(most) ?? parts.length)
  const rest = count > 0 && parts.length > count ? [parts.splice(count - 1).join(sign)] : []
  return list([...parts, ...rest].map(text))
}

/** Types what came with the request like the variable that it is put into. */
export function readInto(from: Extract<Value, { is: 'input' }>, into: Value): void {
  // JSON in a field of a form is a text there.
  if (from.input.schema === texts) return
  const one = oneOf(into)
  from.input.into.add(one)
  const typed = one.is === 'instance' ? one.typed : one.is === 'object' ? one.type : undefined
  const isAnything = typed?.type.is === 'map' && isVague(typed.type.of)
  if (typed && !isAnything) from.input.typed = typed
  else if (one.is === 'list' && one.items[0]?.is === 'instance') {
    const { type, ...rest } = one.items[0].typed
    from.input.typed = { ...rest, type: { is: 'list', of: type } }
  } else if (one.is === 'object') {
    from.input.schema = { type: 'object' }
    // `var body map[string]string`
    const type = one.each?.is === 'instance' ? one.each.typed.type : undefined
    if (type?.is === 'named' && type.name === 'string') from.input.usual ??= texts
    // `body["name"].(string)`: what is looked for in a map tells what is sent.
    one.like = [from]
  }
}

const converted = (schema: typeof string): Native => {
  const become = becomes(schema)
  return (call) => {
    const [from] = call.args
    // An empty text is none of these.
    const error: Value = { is: 'unknown' }
    if (from?.is === 'input') askedBeside(call.tracer).set(error, from.input)
    // `if isNumber(name) { id, _ = strconv.Atoi(name) }`: an address may have either there.
    const { contract, isCertain } = call.tracer
    if (from?.is === 'input' && !isCertain && [...contract.path.members.values()].includes(from.input))
      return list([shaped(schema), error])
    return list([become(call) ?? unknown, error])
  }
}

/** The same as a method of what a package has put around a text. */
const toldBy =
  (read: Native): Native =>
  (call) => {
    const held = call.self?.is === 'outside' ? (call.self.data as Value | undefined) : undefined
    return read({ ...call, args: [held ?? unknown] })
  }

/** `time.Parse("2006-01-02", c.Query("from"))`: an empty text is no time. */
const timeRead: Native = ({ tracer, args: [, from] }) => {
  const error: Value = { is: 'unknown' }
  if (from?.is === 'input') askedBeside(tracer).set(error, from.input)
  return list([shaped(format('date-time')), error])
}

/** `validate.Var(c.Query("email"), "required,email")` gives an error for what is missing. */
const checkedByTags: Native = ({ tracer, args: [value, tags] }) => {
  const error: Value = { is: 'unknown' }
  const one = oneOf(value)
  if (one.is === 'input' && !/omitempty|omitnil/.test(textOf(tags) ?? 'omitempty'))
    askedBeside(tracer).set(error, one.input)
  return error
}

/** `validate.Struct(order)` */
const checked: Native = ({ tracer }) => {
  tracer.contract.isChecked = true
  return undefined
}

/** `path.Join(base, "users")` */
const joinedPath: Native = ({ args }) =>
  text(
    args
      .map(pathIn)
      .join('/')
      .replace(/\/{2,}/g, '/'),
  )

/** `strings.Join([]string{base, "users"}, "/")` */
const joined: Native = ({ args: [parts, between] }) => {
  const one = oneOf(parts)
  const sign = plainTextOf(between)
  const isWhole = one.is === 'list' && !one.open && one.items.every((part) => textOf(part) !== undefined)
  return isWhole && sign !== undefined ? text(one.items.map(textOf).join(sign)) : shaped(string)
}

/** `strings.TrimSuffix(base, "/")`; what came with a request stays that. */
const changed =
  (change: (one: string, ...more: string[]) => string): Native =>
  ({ args: [first = unknown, ...rest] }) => {
    const one = oneOf(first)
    const more = rest.map(textOf)
    return one.is === 'text' && !more.includes(undefined)
      ? { ...one, text: change(one.text, ...(more as string[])) }
      : first
  }

const without = (one: string, part: string, isAtEnd: boolean) =>
  isAtEnd
    ? one.endsWith(part)
      ? one.slice(0, one.length - part.length)
      : one
    : one.startsWith(part)
      ? one.slice(part.length)
      : one

/** Notes that a handler reads what follows the start of its address. */
function takeStart({ tracer, args }: Call): void {
  const [first, part] = args.map(oneOf)
  if (isAddress(first) && part?.is === 'text' && textOf(first)?.startsWith(part.text))
    tracer.contract.isTakenApart = true
}

/** `strings.TrimPrefix(r.URL.Path, "/users/")` */
const trimmed: Native = (call) => {
  takeStart(call)
  return changed((one, start) => without(one, start, false))(call)
}

/** `strings.Replace(r.URL.Path, "/users/", "", 1)` */
const replaced: Native = (call) => {
  if (plainTextOf(call.args[2]) === '') takeStart(call)
  return changed((one, from, to) => one.replaceAll(from, to))(call)
}

const startsWith: Native = ({ tracer, args }) => {
  const one = oneOf(args[0])
  const start = plainTextOf(args[1])
  if (isAddress(one) && start?.startsWith('/')) tracer.contract.start = start
  if (one.is !== 'text' || !one.isSure || start === undefined) return shaped(boolean)
  const [known = ''] = one.text.split(holes, 1)
  if (known.startsWith(start)) return decided(true)
  // What follows is a variable, which may go on as is asked here.
  return start.startsWith(known) && hasHole(one.text) ? shaped(boolean) : decided(false)
}

/** Notes the endings that a handler tests for, since it answers those addresses differently. */
const endsWith: Native = ({ tracer, args }) => {
  const one = oneOf(args[0])
  const end = plainTextOf(args[1])
  if (one.is !== 'text' || !one.isSure || end === undefined) return shaped(boolean)
  if (end.startsWith('/')) tracer.contract.endings.add(end)
  return decided(one.text.endsWith(end))
}

/** `slices.Contains(free, r.URL.Path)` */
const contains: Native = ({ args }) => {
  const [all, one] = args.map(oneOf)
  if (all?.is !== 'list' || all.open || one?.is !== 'text' || !one.isSure) return shaped(boolean)
  const texts = all.items.map(plainTextOf)
  return texts.includes(undefined) ? shaped(boolean) : decided(texts.includes(one.text))
}

/** `time.Now().UTC()`, `time.Now().Unix()` */
const ofTime =
  (schema?: typeof string): Native =>
  ({ self }) => {
    const one = oneOf(self)
    const isTime = one.is === 'shaped' && one.schema.format === 'date-time'
    return isTime ? (schema ? shaped(schema) : one) : undefined
  }

/** `cobra.Command{Run: serve}`: the function that a command runs. */
const command: Native = ({ tracer, args }) => {
  // `start.RunE = serve` may say it later.
  tracer.commands.push(() => ['Run', 'RunE', 'Action'].flatMap((name) => membersOf(args[0]).get(name) ?? []))
  return args[0]
}

const buffer = 'bytes.Buffer'

/** `json.NewEncoder(&out).Encode(order)`, before `w.Write(out.Bytes())`; false if that is no place in memory. */
export function keepWritten(into: Value | undefined, data: Value): boolean {
  const one = oneOf(into)
  const isKept = one.is === 'outside' && one.path === buffer
  if (isKept) one.data = data
  return isKept
}

export const writtenInto = (from: Value | undefined): Value | undefined => {
  const one = oneOf(from)
  return one.is === 'outside' && one.path === buffer ? (one.data as Value | undefined) : undefined
}

/** `lo.Map(rows, func(row *Row, _ int) Fish { … })` */
const changedEach: Native = ({ tracer, args: [all, change = unknown], module }) => {
  const items = tracer.itemsOf(all ?? unknown)
  const made = (items.length > 0 ? items : [unknown]).map((one) =>
    tracer.call(change, [one, shaped(integer)], module),
  )
  return list(made, true)
}

/** `lo.FilterMap(rows, func(row Row, _ int) (Fish, bool) { … })` */
const changedSome: Native = (call) =>
  list(
    call.tracer.itemsOf(changedEach(call)!).map((one) => call.tracer.itemsOf(one)[0] ?? unknown),
    true,
  )

export const goLibrary: Knowledge = {
  calls: {
    ...goInjection,
    'lo.Map': changedEach,
    'lo.FilterMap': changedSome,
    'lo.FlatMap': (call) =>
      list(
        call.tracer.itemsOf(changedEach(call)!).flatMap((one) => call.tracer.itemsOf(one)),
        true,
      ),
    ...each(
      'lo.Filter lo.Reject lo.Uniq lo.UniqBy lo.Compact lo.Reverse lo.ToPtr lo.FromPtr',
      (({ args }) => args[0]) as Native,
    ),
    'lo.Ternary': ({ args }) => eitherOf(args.slice(1)),
    // What another type writes of itself is written here, too.
    'any.MarshalJSON': ({ self }) => list([outside('json.text', { data: self }), unknown]),
    ...each('cobra.Command cli.Command cli.App', command),
    ...each('path.Join filepath.Join', joinedPath),
    ...each('path.Base path.Ext filepath.Base filepath.Ext', ending),
    'url.JoinPath': (call) => list([joinedPath(call) ?? unknown, unknown]),
    ...each('strconv.Atoi strconv.ParseInt strconv.ParseUint', converted(integer)),
    'strconv.ParseFloat': converted(number),
    'strconv.ParseBool': converted(boolean),
    ...each('time.Parse time.ParseInLocation', timeRead),
    ...each('uuid.Parse uuid.FromString', converted(format('uuid'))),
    ...each('cast.ToInt cast.ToInt32 cast.ToInt64 cast.ToUint cast.ToUint32 cast.ToUint64', becomes(integer)),
    ...each('cast.ToFloat32 cast.ToFloat64', becomes(number)),
    'cast.ToBool': becomes(boolean),
    // `com.StrTo(c.Query("page")).MustInt()`
    'com.StrTo': ({ args }) => outside('com.StrTo', { data: args[0] }),
    ...methodsOf(['com.StrTo'], {
      ...each('MustInt MustInt64 MustUint8', toldBy(becomes(integer))),
      ...each('Int Int64 Uint8', toldBy(converted(integer))),
      ...each('MustFloat64', toldBy(becomes(number))),
    }),
    ...each('strconv.Itoa strconv.FormatInt', becomes(string)),
    ...each('uuid.New uuid.NewString', () => shaped(format('uuid'))),
    'time.Now': () => shaped(format('date-time')),
    ...methodsOf(['shaped'], {
      ...each('UTC Local In Add AddDate Truncate Round', ofTime()),
      ...each('Unix UnixMilli UnixMicro UnixNano', ofTime(integer)),
      Format: ofTime(string),
    }),
    ...methodsOf(['validator.Validate', 'validator.New()'], { Var: checkedByTags }),
    ...each('any.Struct any.StructCtx any.Validate any.ValidateStruct', checked),
    'fmt.Sprintf': formatted,
    'strings.Join': joined,
    'strings.TrimPrefix': trimmed,
    'strings.TrimSuffix': changed((one, part) => without(one, part, true)),
    'strings.ToLower': changed((one) => one.toLowerCase()),
    'strings.ToUpper': changed((one) => one.toUpperCase()),
    'strings.Trim': changed((one, part) => without(without(one, part, false), part, true)),
    'strings.TrimLeft': changed((one, part) => without(one, part, false)),
    'strings.TrimRight': changed((one, part) => without(one, part, true)),
    'strings.TrimSpace': changed((one) => one.trim()),
    ...each('strings.ReplaceAll strings.Replace', replaced),
    'strings.HasPrefix': startsWith,
    'strings.HasSuffix': endsWith,
    'slices.Contains': contains,
    ...each('fmt.Errorf errors.New', () => errorFound),
    append: ({ args: [first, ...more], tracer }) => {
      const one = oneOf(first)
      if (one.is !== 'list') return list(more, true)
      // `var routes []Route` is empty at first: what it may hold says nothing beside what it does.
      const isNew =
        one.open && one.items.length === 1 && /^(?:instance|unknown)$/.test(oneOf(one.items[0]).is)
      const isTold =
        !tracer.contract.isAnswering && more.some((item) => /^(?:object|function)$/.test(oneOf(item).is))
      return list([...(isNew && isTold ? [] : one.items), ...more], one.open)
    },
    string: asText,
    any: ({ args }) => args[0],
    ...each('strings.Split strings.SplitN', splitAt),
    'any.Error': () => shaped(string),
    len: ({ args: [all] }) =>
      all?.is === 'list' && all.isNone ? { is: 'constant', value: 0, isSure: true } : shaped(integer),
    ...each('json.Marshal json.MarshalIndent', (({ args }) => {
      if (args[0]) takeWhole(oneOf(args[0]))
      return list([outside('json.text', { data: args[0] }), unknown])
    }) as Native),
    [buffer]: () => outside(buffer),
    ...each('json.Indent json.Compact', (({ args: [into, from] }) => {
      if (from) keepWritten(into, from)
      return unknown
    }) as Native),
    ...methodsOf(
      [buffer],
      each('Bytes String', (({ self }) => writtenInto(self) ?? shaped(string)) as Native),
    ),
    'json.Unmarshal': decoded(({ args }) => args[0]),
    ...each('json.NewDecoder sonic.ConfigDefault.NewDecoder', (({ args }) =>
      outside('json.Decoder', { data: args[0] })) as Native),
    'json.Decoder.Decode': decoded(({ self }) => (self?.is === 'outside' ? (self.data as Value) : undefined)),
    ...each('json.Decoder.DisallowUnknownFields json.Decoder.UseNumber', () => unknown),
    ...each('io.ReadAll ioutil.ReadAll', ((call) => {
      const body = call.args.find((one) => one.is === 'input')
      if (body) readBody(call, body)
      return body ? list([body, unknown]) : unknown
    }) as Native),
    // The same with a limit: the body isn't read yet, and code out of sight may do that.
    ...each('io.LimitReader io.NopCloser http.MaxBytesReader', (({ tracer: { contract }, args }) => {
      const body = args.find((one) => one.is === 'input')
      if (body?.input === contract.body && !contract.body.typed) {
        contract.bodyTypes.delete('application/json')
        contract.isBodyElsewhere = true
      }
      return body ?? unknown
    }) as Native),
    ...methodsOf(['input'], {
      // `?stdout` may say all without a value.
      Has: ({ self, args }) => {
        const one = oneOf(self)
        const name = textOf(args[0])
        if (one.is === 'input' && name !== undefined) one.input.get(name)
        return unknown
      },
      ...each('Get FormValue', ({ self, args }: Call) => {
        const one = oneOf(self)
        const name = textOf(args[0])
        return one.is === 'input' && name !== undefined
          ? ({ is: 'input', input: one.input.get(name) } as const)
          : unknown
      }),
    }),
  },
}
