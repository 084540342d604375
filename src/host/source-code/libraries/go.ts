/*
 * Says what calls into the Go standard library and some common packages give back when a program
 * is traced. Most entries compute a text or name the type of a result, and pairs stand for Go's
 * value with an error beside it. Some also tell the contract something: decoding types the input
 * of the request, and tests on an address note its start, its endings or that it is taken apart.
 * Functions of commands are gathered in `found`.
 */
import { becomes } from '../program/builtins'
import { type Call, type Knowledge, methodsOf, type Native } from '../program/natives'
import {
  decided,
  hasHole,
  hole,
  list,
  membersOf,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  text,
  textOf,
  unknown,
  type Value,
} from '../program/values'
import { boolean, each, format, integer, number, string } from '../types/basics'
import { goInjection } from './go-injection'

/** `fmt.Sprintf("/%s/users", base)` */
const formatted: Native = ({ args }) => {
  // Without a known pattern only the type of the result is left.
  const pattern = textOf(args[0])
  if (pattern === undefined) return shaped(string)
  const rest = args.slice(1)
  // Each placeholder takes the next argument, and one that is not known leaves a hole: `/%s/users`
  // with `v1` gives `/v1/users`. The order of the replacements is therefore the order of the
  // arguments.
  return text(pattern.replace(/%[+#]?[svdq]/g, () => textOf(rest.shift()) ?? hole('value')))
}

/** What reads a value from a text: the value that is handed over says what it is. */
const decoded =
  (source: (call: Call) => Value | undefined): Native =>
  (call) => {
    const from = oneOf(source(call))
    // The target comes last both in `json.Unmarshal(data, &user)` and in `Decode(&user)`.
    const into = call.args.at(-1)
    if (from.is === 'input' && into) readInto(from, into)
    return unknown
  }

/** Types what came with the request like the variable that it is put into. */
export function readInto(from: Extract<Value, { is: 'input' }>, into: Value): void {
  // This changes the input itself, so everybody who holds it sees the type. A known type goes
  // first, then a list by its first item; a bare object says only that an object came.
  const one = oneOf(into)
  const typed = one.is === 'instance' ? one.typed : one.is === 'object' ? one.type : undefined
  if (typed) from.input.typed = typed
  else if (one.is === 'list' && one.items[0]?.is === 'instance') {
    // The rest of what is known about the item is kept, so that its type is still looked up where
    // it was named.
    const { type, ...rest } = one.items[0].typed
    from.input.typed = { ...rest, type: { is: 'list', of: type } }
  } else if (one.is === 'object') from.input.schema = { type: 'object' }
}

/**
 * Two results are needed because Go code takes them apart by position, as in `n, err :=
 * strconv.Atoi(s)`.
 */
const converted = (schema: typeof string): Native => {
  const become = becomes(schema)
  // The error comes beside it.
  return (call) => list([become(call) ?? unknown, unknown])
}

/** `path.Join(base, "users")` */
const joinedPath: Native = ({ args }) =>
  text(
    args
      .map((one) => textOf(one) ?? hole('path'))
      .join('/')
      .replace(/\/{2,}/g, '/'),
  )

/** `strings.TrimSuffix(base, "/")`; what came with a request stays that. */
const changed =
  (change: (one: string, ...more: string[]) => string): Native =>
  ({ args: [first = unknown, ...rest] }) => {
    // The text is changed only if all other arguments are known too; otherwise the first one is
    // handed on as it came, so an input keeps its identity.
    const one = oneOf(first)
    const more = rest.map(textOf)
    return one.is === 'text' && !more.includes(undefined)
      ? { ...one, text: change(one.text, ...(more as string[])) }
      : first
  }

/**
 * Takes the part away once at most: `/users/` without `/` gives `users/` at the start and `/users`
 * at the end. Counting from the length keeps the text whole for an empty part, where `slice(0,
 * -0)` would leave nothing.
 */
const without = (one: string, part: string, isAtEnd: boolean) =>
  isAtEnd
    ? one.endsWith(part)
      ? one.slice(0, one.length - part.length)
      : one
    : one.startsWith(part)
      ? one.slice(part.length)
      : one

/** `strings.TrimPrefix(r.URL.Path, "/users/")` */
const trimmed: Native = (call) => {
  const [first, part] = call.args.map(oneOf)
  // A text that is sure and still has a hole is taken for an address with a variable part.
  const isAddress = first?.is === 'text' && first.isSure && hasHole(first.text)
  if (isAddress && part?.is === 'text' && first.text.startsWith(part.text))
    call.tracer.contract.isTakenApart = true
  // The result is the same as for any other text; the note on the contract comes on top of it.
  return changed((one, start) => without(one, start, false))(call)
}

/**
 * Notes the start for the contract but gives a boolean without a value, so the test itself is not
 * decided. With several tests the last start stays.
 */
const startsWith: Native = ({ tracer, args }) => {
  const one = oneOf(args[0])
  const start = plainTextOf(args[1])
  const isAddress = one.is === 'text' && one.isSure && hasHole(one.text)
  if (isAddress && start?.startsWith('/')) tracer.contract.start = start
  return shaped(boolean)
}

/** Who looks for something at the end of an address answers there in another way. */
const endsWith: Native = ({ tracer, args }) => {
  const one = oneOf(args[0])
  const end = plainTextOf(args[1])
  // Here the test is decided, since the end of a sure text is known. The ending is noted even if
  // this address does not have it: another one may.
  if (one.is !== 'text' || !one.isSure || end === undefined) return shaped(boolean)
  if (end.startsWith('/')) tracer.contract.endings.add(end)
  return decided(one.text.endsWith(end))
}

/** `cobra.Command{Run: serve}`: what a program does when somebody calls it so. */
const command: Native = ({ tracer, args }) => {
  // Commands add up over the whole run; `found` gets a new list each time, and fields that hold no
  // function are left out.
  const known = (tracer.found.get('commands') ?? []) as Value[]
  const run = ['Run', 'RunE', 'Action'].map((name) => membersOf(args[0]).get(name))
  tracer.found.set('commands', [...known, ...run.filter((one) => one?.is === 'function')])
  return args[0]
}

/**
 * Some entries work together: `json.NewDecoder` keeps its source as data, and `Decode` takes it
 * from there to type it.
 */
export const goLibrary: Knowledge = {
  calls: {
    ...goInjection,
    ...each('cobra.Command cli.Command cli.App', command),
    ...each('path.Join filepath.Join', joinedPath),
    ...each('strconv.Atoi strconv.ParseInt strconv.ParseUint', converted(integer)),
    'strconv.ParseFloat': converted(number),
    'strconv.ParseBool': converted(boolean),
    ...each('uuid.Parse uuid.FromString', converted(format('uuid'))),
    ...each('strconv.Itoa strconv.FormatInt', becomes(string)),
    ...each('uuid.New uuid.NewString', () => shaped(format('uuid'))),
    'time.Now': () => shaped(format('date-time')),
    'fmt.Sprintf': formatted,
    'strings.TrimPrefix': trimmed,
    'strings.TrimSuffix': changed((one, part) => without(one, part, true)),
    'strings.ToLower': changed((one) => one.toLowerCase()),
    'strings.ToUpper': changed((one) => one.toUpperCase()),
    'strings.Trim': changed((one, part) => without(without(one, part, false), part, true)),
    'strings.TrimLeft': changed((one, part) => without(one, part, false)),
    'strings.TrimRight': changed((one, part) => without(one, part, true)),
    'strings.TrimSpace': changed((one) => one.trim()),
    ...each(
      'strings.ReplaceAll strings.Replace',
      changed((one, from, to) => one.replaceAll(from, to)),
    ),
    'strings.HasPrefix': startsWith,
    'strings.HasSuffix': endsWith,
    ...each('fmt.Errorf errors.New', () => shaped(string)),
    append: ({ args }) => {
      // The list that was handed over stays as it is. If it is not known, the result holds what
      // was added and is left open for more.
      const [first, ...more] = args
      const one = oneOf(first)
      return one.is === 'list' ? list([...one.items, ...more], one.open) : list(more, true)
    },
    'any.Error': () => shaped(string),
    len: () => shaped(integer),
    ...each('json.Marshal json.MarshalIndent', (({ args }) =>
      list([outside('json.text', { data: args[0] }), unknown])) as Native),
    'json.Unmarshal': decoded(({ args }) => args[0]),
    ...each('json.NewDecoder sonic.ConfigDefault.NewDecoder', (({ args }) =>
      outside('json.Decoder', { data: args[0] })) as Native),
    'json.Decoder.Decode': decoded(({ self }) => (self?.is === 'outside' ? (self.data as Value) : undefined)),
    ...each('json.Decoder.DisallowUnknownFields json.Decoder.UseNumber', () => unknown),
    ...each('io.ReadAll ioutil.ReadAll io.LimitReader http.MaxBytesReader', (({ args }) => {
      // The body is not always first: `http.MaxBytesReader(w, r.Body, n)` has it second.
      const body = args.find((one) => one.is === 'input')
      return body ? list([body, unknown]) : unknown
    }) as Native),
    ...methodsOf(['input'], {
      ...each('Get FormValue', ({ self, args }: Call) => {
        const one = oneOf(self)
        // A name that is not known gives unknown, as no field of the input could be noted for it.
        const name = textOf(args[0])
        return one.is === 'input' && name !== undefined
          ? ({ is: 'input', input: one.input.get(name) } as const)
          : unknown
      }),
    }),
  },
}
