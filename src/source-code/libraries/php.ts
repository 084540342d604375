import { becomes, contains, mergedObject } from '../program/builtins'
import { type Contract, formType } from '../program/contract'
import { folderOf, joined } from '../program/links/paths'
import type { Knowledge, Native } from '../program/natives'
import type { Program } from '../program/program'
import { maybeThere } from '../program/shape'
import {
  allOf,
  decided,
  eitherOf,
  hasHole,
  hole,
  type Input,
  isKnown,
  itemsOf,
  list,
  membersOf,
  object,
  oneOf,
  plainTextOf,
  type Scope,
  shaped,
  text,
  textOf,
  unknown,
  type Value,
} from '../program/values'
import { binary, boolean, each, format, integer, number, string } from '../types/basics'
import { phpFunctions } from './php-functions'
import { isInstance } from './php-instances'
import { phpReturns } from './php-returns'
import { phpTexts } from './php-texts'

/** Where the program stands may be a setting: `require app_path() . '/routes/api.php'`. */
const leadingHoles = /^\/?(?:\u0001[^\u0002]*\u0002)+\/*/

/** `/var/www/shop/routes/api.php` means a file of the project, too. */
function installed(program: Program, path: string): string {
  if (program.has(path)) return path
  // No more than the last eight parts are tried, which bounds the search for long paths.
  const parts = path.split('/').slice(-8)
  // Goes from the longest end to the shortest, so the closest match wins: `shop/routes/api.php`
  // comes before `routes/api.php`. The bare file name is never tried, as it would fit a file of
  // that name at the root by chance.
  for (let at = 0; at < parts.length - 1; at++) {
    const end = parts.slice(at).join('/')
    if (program.has(end)) return end
  }
  return path
}

/** `require 'routes.php'` runs a file, and has what that returns. */
const required: Native = ({ tracer, args, module, scope = module.scope }) => {
  // An unknown start becomes `/`, so the path counts from the root of the project. If anything
  // else in it is unknown, no file is looked for.
  const said = textOf(args[0])?.replace(leadingHoles, '/')
  const path =
    said === undefined || hasHole(said)
      ? undefined
      : joined(said.startsWith('/') ? '' : folderOf(module.path), said.replace(/^\/+/, ''))
  const place = path === undefined ? undefined : installed(tracer.program, path)
  const other = place === undefined ? undefined : tracer.program.module(place)
  if (!other) return unknown
  // An included file sees the variables of the including one.
  if (other.state === 'fresh') {
    // Goes outwards from the innermost scope, and names already set are kept, so the nearest
    // variable wins as it does in PHP. It has to be done before `run`, and only for a module that
    // hasn't run yet.
    for (let inner: Scope | undefined = scope; inner; inner = inner.parent) {
      for (const [name, value] of inner.names) {
        // Types are found by their own names.
        if (isKnown(value) && value.is !== 'type' && !name.startsWith('__') && !other.scope.names.has(name))
          other.scope.names.set(name, value)
      }
    }
  }
  tracer.run(other)
  return other.result ?? unknown
}

/** `dirname(__DIR__, 2)` */
const above: Native = ({ args }) => {
  const path = plainTextOf(args[0])
  const [levels] = args.slice(1)
  // Without a second argument PHP goes up one level. With 2, `/app/Http/Kernel.php` gives `/app`.
  const count = levels?.is === 'constant' ? Number(levels.value) : 1
  return path === undefined ? unknown : text(path.split('/').slice(0, -count).join('/'))
}

/** `glob(__DIR__ . '/routes/*.php')` */
const filesLike: Native = ({ tracer, args, module }) => {
  const said = plainTextOf(args[0])
  if (said === undefined) return unknown
  const plain = said.replace(/\/{2,}/g, '/')
  const whole = joined(plain.startsWith('/') ? '' : folderOf(module.path), plain.replace(/^\//, '')) ?? plain
  // Everything that has a meaning in a regular expression is escaped, apart from `*`, at which the
  // pattern was split.
  const parts = whole.split('*').map((part) => part.replace(/[.+?^${}()|[\]\\]/g, '\\$&'))
  const pattern = new RegExp(`^${parts.join('[^/]*')}$`)
  // Paths of the program have no slash in front. One is added so that `required` counts them from
  // the root and not from the folder of the file that includes them.
  return list(tracer.program.paths.filter((path) => pattern.test(path)).map((path) => text(`/${path}`)))
}

/** `new RecursiveDirectoryIterator($folder)`: all files below it, of which the program mostly takes each. */
const filesBelow: Native = ({ tracer, args, module }) => {
  const said = plainTextOf(args[0])?.replace(/\/+$/, '')
  if (said === undefined) return unknown
  const folder = joined(said.startsWith('/') ? '' : folderOf(module.path), said.replace(/^\//, '')) ?? said
  // The slash after the folder keeps `routes-old/api.php` out when `routes` is asked for.
  const files = tracer.program.paths.filter((path) => path.startsWith(`${folder}/`) && path.endsWith('.php'))
  return list(files.map((path) => text(`/${path}`)))
}
/**
 * In a loop over files, `getPathname` may mean each of them, so all are given as alternatives;
 * `require` then runs every one.
 */
const anyOfThem: Native = ({ self }) => eitherOf(itemsOf(self))

/** What a map holds, as a list. */
function withoutKeys(value: Value | undefined): Value {
  const all = allOf(value).map((one): Value => {
    // Only a plain map loses its keys. An object with a type or a `like` is a thing, and is passed
    // on whole.
    if (one.is !== 'object' || one.type || one.like) return one
    return list([...one.members.values(), ...(one.each ? [one.each] : [])], true)
  })
  // `$all[$key] = $one` may have made either.
  const lists = all.filter(({ is }) => is === 'list')
  // If each alternative is a list they become one open list; otherwise they stay apart.
  return lists.length === all.length ? list(lists.flatMap(itemsOf), true) : eitherOf(all)
}

/** `$_GET['page']`, `$_POST['name']`, wherever a program reads them */
const sent =
  (holder: (contract: Contract) => Input): Native =>
  ({ tracer: { contract }, args }) => {
    // The name has to be plain text, since it is what the input is called in the contract.
    const name = plainTextOf(args[0])
    return name === undefined ? unknown : { is: 'input', input: holder(contract).get(name) }
  }

const isChanging = ({ method }: Contract) => /^(?:POST|PUT|PATCH)$/.test(method)

/** `basename($file, '.php')` */
const nameOfFile: Native = ({ args }) => {
  // Slashes at the end go first, so `/app/routes/` gives `routes`, as in PHP.
  const name = plainTextOf(args[0])?.replace(/\/+$/, '').split('/').at(-1)
  const end = plainTextOf(args[1]) ?? ''
  // `end` is tested first because `slice(0, -0)` would leave nothing of a name that has no suffix
  // to lose.
  return name === undefined ? unknown : text(end && name.endsWith(end) ? name.slice(0, -end.length) : name)
}

/**
 * An open list may have items after all, so only a closed one counts as empty, as do constants
 * like null, false and 0.
 */
const isEmpty = (one: Value) =>
  (one.is === 'list' && one.items.length === 0 && !one.open) || (one.is === 'constant' && !one.value)

const isFull = (one: Value) => one.is === 'object' && one.members.size > 0

/** `array_filter(['meta' => $meta, 'errors' => []])` leaves out what is empty; a test of its own may leave out anything. */
const filled: Native = ({ args: [all = unknown, test] }) => {
  const whole = oneOf(all)
  if (whole.is !== 'object') return all
  // With no test, a member goes only if all its alternatives are empty. It stays certain only if
  // all are objects with members, and anything between becomes optional. So `'errors' => []`
  // disappears, `'meta' => ['page' => 1]` stays, and a value of unknown content may be there. With
  // a test nothing is dropped, but everything is optional.
  const isLeft = ([, value]: [string, Value]) => test !== undefined || !allOf(value).every(isEmpty)
  const isSure = (value: Value) => test === undefined && allOf(value).every(isFull)
  const members = [...whole.members]
    .filter(isLeft)
    .map(([name, value]): [string, Value] => [name, isSure(value) ? value : maybeThere(value)])
  return { ...whole, members: new Map(members) }
}

/** The same map, of which anything may be left out. */
function someOf(all: Value = unknown): Value {
  // What isn't an object has no named members to make optional, and is given back as it was.
  const whole = oneOf(all)
  if (whole.is !== 'object') return all
  return { ...whole, members: new Map([...whole.members].map(([name, one]) => [name, maybeThere(one)])) }
}

/** `array_keys($request->prices)`: what is sent has names. */
const keys: Native = ({ args }) => {
  const one = oneOf(args[0])
  // Anything but an input has its names in the program, so they are given as exact texts.
  if (one.is !== 'input') return list([...membersOf(one).keys()].map(text))
  one.input.isMap = true
  const names = list([shaped(string)], true)
  // Remembers which input these names came from, for `others`. The tie is to this very value, so
  // it holds only if the same one reaches `array_diff`.
  sentAs.set(names, one.input)
  return names
}
/**
 * Keyed weakly, so an entry lasts no longer than the list of names itself.
 */
const sentAs = new WeakMap<Value, Input>()

/** `array_diff(array_keys($request->all()), $allowed)`: whoever looks for other fields takes only those of the rules. */
const others: Native = ({ tracer, args: [names = unknown, allowed] }) => {
  const sent = sentAs.get(oneOf(names))
  // Both conditions matter: on a path that isn't certain, or with allowed names that aren't a
  // list, the input isn't marked as whole.
  if (sent && tracer.isCertain && oneOf(allowed).is === 'list') sent.isWhole = true
  return unknown
}

/**
 * The three tables come first so that the entries below replace theirs: `basename` is in
 * `phpReturns` as a mere string, and `nameOfFile` has to win to keep the actual name.
 */
export const phpLibrary: Knowledge = {
  calls: {
    ...phpReturns,
    ...phpFunctions,
    ...phpTexts,
    basename: nameOfFile,
    '_GET[]': sent(({ query }) => query),
    '_POST[]': sent((contract) => contract.bodyAs(formType)),
    '_FILES[]': ({ tracer: { contract }, args }) => {
      const name = plainTextOf(args[0])
      // Reading a file is enough to show that the body is multipart and that this field is binary.
      if (name) Object.assign(contract.bodyAs('multipart/form-data').get(name), { schema: binary })
      return unknown
    },
    '_REQUEST[]': sent((contract) => (isChanging(contract) ? contract.bodyAs(formType) : contract.query)),
    // For a method with a body this is the whole body as JSON, which `json_decode` passes on
    // unchanged. Any other file is only known to be a string.
    file_get_contents: ({ tracer: { contract }, args }) =>
      plainTextOf(args[0]) === 'php://input' && isChanging(contract)
        ? { is: 'input', input: contract.bodyAs('application/json') }
        : shaped(string),
    // Each possible file is run, for the routes and names it may add, but only the result of the
    // first is given back.
    require: (call) => allOf(call.args[0]).map((file) => required({ ...call, args: [file] }))[0] ?? unknown,
    ...each('RecursiveDirectoryIterator DirectoryIterator FilesystemIterator', filesBelow),
    // It only flattens what it is given, and `filesBelow` has already listed files at every depth.
    RecursiveIteratorIterator: ({ args }) => args[0] ?? unknown,
    ...each('list.key list.current list.getPathname list.getRealPath', anyOfThem),
    glob: filesLike,
    instanceof: isInstance,
    call_user_func: ({ tracer, args: [to = unknown, ...args], module }) => tracer.call(to, args, module),
    call_user_func_array: ({ tracer, args: [to = unknown, args], module }) =>
      tracer.call(to, itemsOf(args), module),
    define: ({ tracer, args, module }) => {
      const name = plainTextOf(args[0])
      // A value that isn't known stays with this module only, and isn't added for the other files.
      if (name && args[1]) module.scope.names.set(name, args[1])
      // All files know it: `define("SHOP_$name", $value)`
      if (name && isKnown(args[1])) tracer.added.set(name, args[1])
      return unknown
    },
    dirname: above,
    // The path is kept as it stands, so `required` can still find the file by it.
    realpath: ({ args }) => args[0] ?? unknown,
    ...each('intval', becomes(integer)),
    ...each('floatval', becomes(number)),
    boolval: becomes(boolean),
    ...each('strval trim', (({ args: [said] }) => {
      const one = oneOf(said)
      // `(string) json_encode($order)` is that text.
      const isEncoded = one.is === 'list' || (one.is === 'object' && !one.type)
      // A part of a request that is used as text is noted as a string.
      if (one.is === 'input' && one.input.isPart) one.input.becomes(string)
      return isEncoded || /^(?:text|input|constant)$/.test(one.is) ? said : shaped({ type: 'string' })
    }) as Native),
    // Objects may say themselves what they are written as.
    json_encode: ({ args: [value = unknown], tracer, module }) => {
      // The value is given back instead of a text, so the schema of what was encoded survives. An
      // object with a class is asked for its `jsonSerialize` first, as PHP does.
      const one = oneOf(value)
      const own = one.is === 'object' && one.type ? tracer.member(one, 'jsonSerialize', module) : unknown
      return own.is === 'function' ? tracer.call(own, [], module) : value
    },
    ...each(
      'array_unique array_reverse collect iterator_to_array',
      (({ args }) => args[0] ?? unknown) as Native,
    ),
    array_values: ({ args }) => withoutKeys(args[0]),
    // `json_decode($request->input('options'))`: a part of a request that has to be decoded is a text.
    json_decode: ({ args: [value = unknown] }) => {
      const one = oneOf(value)
      // `json_decode(file_get_contents($path))`
      if (one.is === 'shaped' && one.schema.type === 'string') return unknown
      // A whole body stays what it is, since its fields are what the contract wants. Only a single
      // part is noted as a string, and what is inside that text is unknown.
      if (one.is !== 'input' || !one.input.isPart) return value
      one.input.becomes(string)
      return unknown
    },
    // `InboundMessage::createFromGlobals()`: a package reads the request by itself.
    ...each('any.createFromGlobals any.fromGlobals', (({ tracer: { contract } }) => {
      // Since the package picks the fields, they can't be listed here; the contract only notes
      // whether the body or the query is used that way.
      if (/^(?:POST|PUT|PATCH)$/.test(contract.method)) contract.isBodyElsewhere = true
      else contract.query.isPassedOn = true
      return undefined
    }) as Native),
    array_filter: filled,
    array_map: ({ tracer, args, module }) =>
      list(
        tracer.itemsOf(args[1] ?? unknown).map((item) => tracer.call(args[0] ?? unknown, [item], module)),
        true,
      ),
    // `array_intersect_key($all, array_flip($wanted))` leaves out what nobody wants.
    ...each('array_intersect_key array_diff_key', (({ args }) => someOf(args[0])) as Native),
    array_merge: ({ args }) => {
      // Plain lists are joined in order. Where an argument has alternatives, every combination is
      // made: `[]` or `['auth']` merged with `['log']` gives `['log']` or `['auth', 'log']`, so
      // two arguments of two alternatives give four lists.
      if (args.every((one) => one.is === 'list')) return list(args.flatMap(itemsOf))
      // `array_merge($isOpen ? [] : ['auth'], $more)` is one of two lists.
      if (args.every((one) => allOf(one).every(({ is }) => is === 'list')))
        return eitherOf(
          args.reduce<Value[]>(
            (lists, one) =>
              lists.flatMap((all) => allOf(one).map((more) => list([...itemsOf(all), ...itemsOf(more)]))),
            [list([])],
          ),
        )
      const merged = mergedObject(args)
      // `@return array<string, string>` names no members.
      if (args.map(oneOf).some((one) => one.is === 'object' && one.each)) merged.open = true
      return merged
    },
    ...each('count strlen time', () => shaped(integer)),
    date: () => shaped(string),
    ...each('now Carbon.now DateTimeImmutable', () => shaped(format('date-time'))),
    sprintf: ({ args }) => {
      // A copy, because the replacement takes one value off it for each placeholder.
      // `sprintf('/orders/%s/%d', 'new', $id)` becomes `/orders/new/` with a hole at the end if
      // `$id` can't be told.
      const rest = args.slice(1)
      const pattern = textOf(args[0])
      return pattern === undefined
        ? shaped(string)
        : text(pattern.replace(/%[sd]/g, () => textOf(rest.shift()) ?? hole('value')))
    },
    ...each(
      'any.toIso8601String any.toDateString any.toDateTimeString any.toISOString any.diffForHumans any.format any.toAtomString any.toJSON any.toIso8601ZuluString any.toRfc3339String any.toDateTimeLocalString any.toTimeString any.toFormattedDateString any.toDayDateTimeString any.toW3cString any.isoFormat any.translatedFormat',
      () => shaped(string),
    ),
    // `catch (Exception $error) { … $error->getMessage() … }`
    ...each('any.getMessage any.getTraceAsString any.getFile', () => shaped(string)),
    ...each('any.getCode any.getLine', ({ args }) => (args.length === 0 ? shaped(integer) : undefined)),
    ...each('any.getLine', () => shaped(integer)),
    is_array: ({ args }) => {
      // Lists are arrays and plain scalars are not. An object stays undecided, because a PHP array
      // with keys is also traced as one.
      const one = oneOf(args[0])
      if (one.is === 'list') return decided(true)
      const type = one.is === 'instance' ? one.typed.type : undefined
      const isPlain =
        /^(?:text|constant)$/.test(one.is) ||
        (one.is === 'shaped' && /^(?:string|integer|number|boolean)$/.test(String(one.schema.type))) ||
        (type?.is === 'named' && /^(?:string|int|float|bool)$/.test(type.name))
      return isPlain ? decided(false) : shaped({ type: 'boolean' })
    },
    // PHP has the needle first, `contains` the list.
    in_array: ({ args }) => contains(args[1], args[0]),
    array_key_exists: () => shaped({ type: 'boolean' }),
    array_keys: keys,
    array_diff: others,
    // `compact('users', ['page', 'total'])`
    compact: ({ args, scope }) =>
      object(
        args
          .flatMap((one) => (one.is === 'list' ? one.items : one))
          .flatMap((one) => plainTextOf(one) ?? [])
          .map((name) => [name, scope?.find(name) ?? unknown]),
      ),
  },
}
