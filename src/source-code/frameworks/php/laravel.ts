/*
 * Tells the tracer what Laravel's helpers, facades and container calls give back, so that a traced
 * program can go on with usable values. The exported framework merges tables from the modules
 * beside it with entries of its own, and an entry spread later replaces an earlier one of the same
 * key. A native gets the traced call and answers with a known text where one can be worked out, or
 * else with a bare shape, a hole or `unknown`. Some entries work through others: `app_path` asks
 * `base_path`, and `File.files` asks `glob`.
 */
import { listOf } from '../../../base/record'
import { foldersAbove, within } from '../../program/links/paths'
import type { Call, Native, Tracing } from '../../program/natives'
import { partlyKnown } from '../../program/partly-known'
import {
  constant,
  hole,
  isKnown,
  membersOf,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  text,
  textOf,
  unknown,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'
import { schemasOf } from '../../types/schemas'
import type { Framework } from '../framework'
import { pluralOf, singularOf } from '../plural'
import { askedQueries } from './laravel-asked-queries'
import { readAttributes } from './laravel-attributes'
import { placeFiles, style } from './laravel-groups'
import { settingsFile } from './laravel-guards'
import { requestCalls, requestMembers } from './laravel-requests'
import { resources } from './laravel-resources'
import { responseCalls } from './laravel-responses'
import { routeCalls } from './laravel-routes'
import { ofColumn } from './laravel-rules'
import { laravelData } from './laravel-shown'
import { userCalls } from './laravel-users'

/** Services in the framework's container: `app('router')`, `$this->app->make(Router::class)`. */
const held: Native = ({ args, tracer, module }) => {
  const [wanted] = args
  // A class reference carries its name in `types`, while a plain text is the name itself.
  const type = wanted?.is === 'outside' ? wanted.types?.[0]?.type : undefined
  const name = type?.is === 'named' ? type.name : (plainTextOf(wanted) ?? '')
  // The name has to match down to its end, from its start or after a backslash:
  // `Illuminate\Routing\Router` does, `MyRouter` doesn't.
  if (/(?:^|\\)(?:router|Router|Registrar)$/.test(name)) return outside('Route')
  if (name === 'request') return outside('laravel.Request')
  // `$this->app->make('App\\Routes\\Users')` makes a thing of that class.
  const own = typeNamed(tracer, name) ?? oneOf(wanted)
  // A class of the program is made without arguments, so nothing is injected into its constructor
  // here. Other things stay opaque but keep their arguments.
  return own?.is === 'type' ? tracer.call(own, [], module) : outside('app()', { args })
}

/**
 * `\App\Routes\Users` is looked up as `Users` in the namespace `App\Routes`. A name without a
 * namespace finds nothing, so a service's short name can't be mistaken for a class.
 */
function typeNamed({ program }: Tracing, name: string): Value | undefined {
  const parts = name.replace(/^\\/, '').split('\\')
  const short = parts.pop()!
  const space = parts.join('\\')
  return (space ? program.defining('php', short) : [])
    .find(({ code }) => code.space === space)
    ?.types.get(short)
}

/** `Rule::in(['new', $other])` leaves open which texts there are: then none of them are told. */
function choicesIn(args: readonly Value[]): readonly unknown[] {
  // Lists are flattened by one level, so `Rule::in('a', 'b')` and `Rule::in(['a', 'b'])` come out
  // alike.
  const all = args.flatMap((one) => (one.is === 'list' ? one.items : [one])).map(oneOf)
  const [only] = all
  // A single value of which only the shape is known can still list its choices in its schema.
  if (all.length === 1 && only?.is === 'shaped') return listOf(only.schema.enum)
  // A constant null becomes undefined here, and one undefined entry below empties the whole
  // answer: half a list of choices would wrongly rule out the others.
  const texts = all.map((one) => (one.is === 'constant' ? (one.value ?? undefined) : plainTextOf(one)))
  return texts.includes(undefined) || args.some((one) => one.is === 'list' && one.open) ? [] : texts
}

/**
 * Makes a native out of a function on words: a word that is known gets respelled, of another one
 * only its being a string is told.
 */
const respelling =
  (write: (word: string) => string): Native =>
  ({ args: [word] }) => {
    const said = plainTextOf(word)
    return said === undefined ? shaped({ type: 'string' }) : text(write(said))
  }

export const laravel: Framework = {
  style,
  prepare: placeFiles,
  uses: /\bLaravel\\Lumen\b|\bSpatie\\RouteAttributes\b|Illuminate\\(?:Support\\Facades\\Route|(?:Contracts\\)?Routing)\b|\bSchema::(?:create|table)\(|\bDB::(?:statement|unprepared)\(\s*['"]\s*(?:CREATE|create)\s+(?:TABLE|table)\b|\bRoute::(?:get|post|put|patch|delete|apiResource|resource|prefix|middleware|group)\(/,
  read: (tracer, module) => readAttributes(tracer, module, style),
  derived: { ...laravelData.derived, ...resources.derived },
  members: {
    ...resources.members,
    ...laravelData.members,
    'laravel.Token.plainTextToken': () => shaped({ type: 'string' }),
    'laravel.Token.accessToken': () => shaped({ type: 'string' }),
    ...requestMembers,
    // `$app->router->group(…)`, `$this->app['router']`
    ...each('Application().router app.router app().router', () => outside('Route')),
  },
  calls: {
    ...laravelData.calls,
    ...resources.calls,
    ...askedQueries,
    base_path: ({ tracer, args, module }) => {
      // The first folder with a `composer.json`, in the order of `foldersAbove`, is the root.
      // Called in `shop/app/A.php` beside `shop/composer.json`, `base_path('routes/api.php')`
      // gives `/shop/routes/api.php`.
      const root = [...foldersAbove(module.path)].find((one) =>
        tracer.program.settings.has(within(one, 'composer.json')),
      )
      return text(`/${within(root ?? '', textOf(args[0]) ?? '')}`)
    },
    // An argument that can't be read leaves a hole after `app/`, but a missing one leaves nothing
    // there.
    app_path: ({ tracer, args, ...call }) =>
      tracer.invoke(outside('base_path'), {
        ...call,
        tracer,
        args: [text(`app/${args[0] ? (textOf(args[0]) ?? hole('path')) : ''}`)],
      }),
    ...each('File.allFiles File.files', (({ tracer, args, ...call }) => {
      const folder = textOf(args[0])?.replace(/\/$/, '')
      return tracer.invoke(outside('glob'), { ...call, tracer, args: [text(`${folder}/*.php`)] })
    }) as Native),
    ...each('text.getPathname text.getRealPath', (({ self }) => self) as Native),
    // `module_path('Blog', '/Routes/api.php')`
    module_path: ({ tracer, args }) => {
      // Slashes at both ends of each part are dropped before joining, so the example looks for a
      // path that ends with `/Blog/Routes/api.php`, in whatever folder the modules are kept.
      const end = args.map((one) => textOf(one)?.replace(/^\/|\/$/g, '')).join('/')
      const found = tracer.program.paths.find((one) => one.endsWith(`/${end}`))
      return found ? text(`/${found}`) : unknown
    },
    ...routeCalls,
    ...requestCalls,
    ...responseCalls,
    ...userCalls,
    env: ({ args, tracer }) => {
      // The default is taken as the answer wherever there is one; the name of the variable isn't
      // looked at.
      if (args[1]) return args[1]
      const unset = constant(null)
      // Each installation may set it.
      partlyKnown(tracer).add(unset)
      return unset
    },
  },
  requests: {
    ...laravelData.requests,
    // `config('api.prefix')` is what config/api.php says, or config/api/prefix.php as a whole.
    ...each('config Config.get', (({ tracer, args }) => {
      const parts = plainTextOf(args[0])?.split('.') ?? []
      // For `api.v1.prefix`, the file `api` is tried with the keys `v1` and `prefix`, then
      // `api/v1` with `prefix`, then `api/v1/prefix` without keys. The first known value ends the
      // search, and a file's name takes four parts at most.
      for (let size = 1; size <= Math.min(parts.length, 4); size++) {
        const file = settingsFile(parts.slice(0, size).join('/'))
        const path = tracer.program.paths.find((one) => file.test(one))
        const module = path ? tracer.program.module(path) : undefined
        // The settings file has to run first, as `result` is read right after.
        if (module) tracer.run(module)
        const said = parts
          .slice(size)
          .reduce<Value | undefined>((of, name) => membersOf(of).get(name), module?.result)
        if (said && isKnown(said)) return said
      }
      // Without a default, the hole is named after the last key, here `prefix`, so a path built
      // with it stays readable.
      return args[1] ?? text(hole(parts.at(-1) ?? 'config'))
    }) as Native),
    ...each('app resolve app().get app().make app.get app.make App.make', held),
    ...each(
      'route url asset action trans trans_choice __ e str Str.slug Str.random Str.limit UrlGenerator.to UrlGenerator.route UrlGenerator.previous',
      () => shaped({ type: 'string' }),
    ),
    'any.createToken': () => outside('laravel.Token'),
    ...each('any.fresh any.refresh any.only', ({ self }: Call) => self),
    'Rule.in': ({ args }) => outside('Rule.in()', { data: choicesIn(args) }),
    ...Object.fromEntries(
      ['exists', 'unique'].map((name): [string, Native] => [
        `Rule.${name}`,
        ({ args }) =>
          outside(ofColumn, { data: `${name}:${args.flatMap((one) => plainTextOf(one) ?? []).join()}` }),
      ]),
    ),
    // Calls chained to such a rule give the rule itself, so `Rule::unique('users',
    // 'email')->ignore($id)` still carries `unique:users,email`.
    [`${ofColumn}.*`]: ({ self }) => self,
    ...each('Rule.enum Enum', (({ args, tracer }) => {
      // An enum whose choices can't be found gives an empty list, just as an open `Rule::in` does.
      const choices = schemasOf(tracer).resolved(schemasOf(tracer).ofValue(args[0])).enum
      return outside('Rule.in()', { data: choices ?? [] })
    }) as Native),
    // `Cache::remember('cars', 3600, fn () => …)` gives what that gives.
    ...each(
      'Cache.remember Cache.rememberForever Cache.flexible any.remember any.rememberForever DB.transaction any.transaction',
      (({ tracer, args, module }) => {
        // The key and the lifetime come before the closure, so the last function among the
        // arguments is the one to run.
        const make = args.findLast(({ is }) => is === 'function')
        return make ? tracer.call(make, [], module) : unknown
      }) as Native,
    ),
    // `tap($orders->find($id), fn ($order) => …)`
    tap: ({ tracer, args: [value = unknown, change], module }) => {
      // The closure runs for its effects alone; what it returns is dropped.
      if (change) tracer.call(change, [value], module)
      return value
    },
    // Whoever uses what a job gives back runs it at once: `$order = $this->dispatch(new CreateOrder($request))`
    ...each(
      'dispatch dispatch_sync dispatch_now any.dispatch any.dispatchSync any.dispatchNow Bus.dispatch Bus.dispatchSync',
      (({ tracer, self, args, module }) => {
        // `ReadReport::dispatch($request->all())` looks at what was sent somewhere else.
        const isWhole = args.some((one) => one.is === 'input' && !one.input.isPart)
        // Only when the whole request is handed over is the class behind a static `dispatch` made
        // with these arguments. Otherwise the first argument is taken for the job, as in
        // `dispatch(new CreateOrder($request))`.
        const type = isWhole ? oneOf(self) : unknown
        const job = type.is === 'type' ? tracer.call(type, args, module) : (args[0] ?? unknown)
        // Just objects and instances are asked for a `handle`; for other jobs the call gives
        // undefined.
        const handle = /^(?:object|instance)$/.test(oneOf(job).is)
          ? oneOf(tracer.member(job, 'handle', module))
          : unknown
        return handle.is === 'function' ? tracer.call(handle, [], module) : undefined
      }) as Native,
    ),
    ...each('str_plural Str.plural', respelling(pluralOf)),
    ...each('str_singular Str.singular', respelling(singularOf)),
    bcrypt: () => shaped({ type: 'string' }),
    'Hash.make': () => shaped({ type: 'string' }),
  },
}
