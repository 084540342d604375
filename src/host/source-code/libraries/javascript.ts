/*
 * Says what calls to JavaScript's own functions, Node's modules and common packages give back when
 * a program is traced. The table at the end leads from the name of a call to a function that works
 * on traced values and answers unknown, or a mere type, where too little is known. Imports, globs
 * and the calls on files are answered from the paths of the project, not from a disk. Loops of
 * lodash really call their callback, and assigning changes the target object itself, so both act
 * on what is traced later.
 */
import { becomes, entriesOf, mergedObject } from '../program/builtins'
import { foldersAbove, joined } from '../program/links/paths'
import type { Call, Knowledge, Native } from '../program/natives'
import {
  constant,
  decided,
  isKnown,
  itemsOf,
  list,
  membersOf,
  object,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  text,
  unknown,
  type Value,
} from '../program/values'
import { each } from '../types/basics'
import { lengthOfText, scriptTexts } from './script-texts'

/**
 * A module that is not in the project becomes an outside value with its name. One that is gives
 * what it exports as a whole, or else stands for itself.
 */
const required: Native = ({ tracer, args, module }) => {
  const name = plainTextOf(args[0])
  if (name === undefined) return unknown
  const other = tracer.names.moduleAt(name, module)
  if (!other) return outside(name)
  return tracer.names.exported(other, '*', 'value') ?? { is: 'module', modules: [other] }
}

/** `await import('./users')` */
const imported: Native = ({ tracer, args, module }) => {
  const name = plainTextOf(args[0])
  const other = name === undefined ? undefined : tracer.names.moduleAt(name, module)
  // Unlike `require`, this runs the module here, before its value is handed on.
  if (other) tracer.run(other)
  return other ? { is: 'module', modules: [other] } : name === undefined ? unknown : outside(name)
}

/** `glob.sync('routes/**\/*.js')` finds files of the project, as it is written and as it is built. */
const matched: Native = ({ tracer, args, module }) => {
  // Takes a list of patterns or a single one.
  const patterns = itemsOf(args[0]).length > 0 ? itemsOf(args[0]) : args.slice(0, 1)
  const base = plainTextOf(membersOf(args[1]).get('cwd'))
  const found = patterns.flatMap((one) => {
    const said = plainTextOf(one)
    if (said === undefined) return []
    const isWhole = said.startsWith('/')
    const pattern = patternOf(said.replace(/^(?:\.?\/)+/, ''))
    // A pattern that starts with a slash counts from the root of the project. Otherwise `cwd` says
    // the folder, and without it the folders above the module are tried in turn.
    const folders = isWhole
      ? ['']
      : base === undefined
        ? [...foldersAbove(module.path)]
        : [base.replace(/^\/+/, '')]
    for (const folder of folders) {
      const start = folder ? `${folder}/` : ''
      const files = tracer.program.paths.filter(
        (path) => path.startsWith(start) && pattern.test(path.slice(start.length)),
      )
      // The first folder with a match ends the search. Without `cwd` the paths are whole ones;
      // with `cwd` at `/src`, `src/routes/users.js` comes back as `routes/users.js`.
      if (files.length > 0)
        return files.map((path) => text(base === undefined ? `/${path}` : path.slice(start.length)))
    }
    return []
  })
  // Finding nothing does not prove that there is nothing, so an open list with one unknown item
  // keeps loops over it going.
  return found.length > 0 ? list(found) : list([unknown], true)
}

const patternOf = (glob: string): RegExp => {
  const source = glob
    .replace(/[.+^$()|[\]\\]/g, '\\$&')
    .replace(/\{([^{}]*)\}/g, (_, all: string) => `(?:${all.replaceAll(',', '|')})`)
    .replace(
      /\*\*\/|\*\*|\*|\?/g,
      (one) => ({ '**/': '(?:[^/]+/)*', '**': '.*', '*': '[^/]*' })[one] ?? '[^/]',
    )
    // Sources are built before they run.
    .replace(/^(?:dist|build|lib)\//, '(?:$&)?')
    .replace(/\\\.(?:js|ts)$/, '\\.[cm]?[jt]s')
  // Bound at both ends, so a pattern fits the whole rest of a path and not a piece of it.
  return new RegExp(`^${source}$`)
}

/** Files of a folder of the project are as known as its code. */
const listed: Native = ({ tracer, args }) => {
  const folder = plainTextOf(args[0])
  const path = folder === undefined ? undefined : joined('', folder)
  if (path === undefined) return unknown
  // Only the next step below the folder counts: in `src`, both `src/routes/a.ts` and
  // `src/routes/b.ts` give `routes`, which the set then keeps once.
  const names = tracer.program.paths
    .filter((one) => one.startsWith(path ? `${path}/` : ''))
    .map((one) => one.slice(path ? path.length + 1 : 0).split('/')[0]!)
  return list([...new Set(names)].map(text))
}

/** Whether a path leads to a file or to a folder of the project. */
const about: Native = ({ tracer, args }) => {
  const said = plainTextOf(args[0])
  const path = said === undefined ? undefined : joined('', said)
  if (path === undefined) return unknown
  // A path that the program does not have as a file counts as a folder.
  const isFile = tracer.program.has(path)
  return outside('fs.Stats', { data: isFile })
}

const isOfKind =
  (isFile: boolean): Native =>
  ({ self }) => {
    // The boolean that was stored says whether it is a file, so one comparison serves both
    // questions. Any other value leaves the answer open.
    const one = oneOf(self)
    return one.is === 'outside' && typeof one.data === 'boolean' ? decided(one.data === isFile) : unknown
  }

const joinedPath: Native = ({ args }) => {
  // One part that is not known makes the whole unknown. Doubled slashes are put together, so
  // `/src/` and `routes` give `/src/routes`.
  const parts = args.map(plainTextOf)
  return parts.includes(undefined) ? unknown : text(parts.join('/').replace(/\/{2,}/g, '/'))
}

/** What a file gives to those who import all of it is an object, too. */
const opened = ({ tracer, args: [of], module }: Call): Value | undefined =>
  of?.is === 'module'
    ? object(
        of.modules
          .flatMap((one) => tracer.names.membersOf(one))
          .map((name) => [name, tracer.member(of, name, module)] as const),
      )
    : of

/** `_.each(routes, (route, name) => …)` goes through lists and objects alike. */
const through = (call: Call): Value[] => {
  const { tracer, args, module } = call
  const of = oneOf(opened(call))
  // The value comes first and its name or index second, in the order in which lodash hands them to
  // a callback. An object without known members is asked for its items instead.
  const pairs =
    of.is === 'object' && of.members.size > 0
      ? [...of.members].map(([name, value]) => [value, text(name)])
      : tracer.itemsOf(of).map((value, index) => [value, constant(index)])
  // Without a callback, unknown is called in its place, and the results keep the order of the
  // pairs.
  return pairs.map((pair) => tracer.call(args[1] ?? unknown, pair, module))
}

const collections = Object.fromEntries(
  ['lodash', 'underscore'].flatMap((name): [string, Native][] => [
    ...['each', 'forEach', 'forOwn', 'forIn'].map((one): [string, Native] => [
      `${name}.${one}`,
      (call) => {
        // The callback is called for what it does; the collection itself is the result, so calls
        // can be chained.
        through(call)
        return call.args[0]
      },
    ]),
    ...['map', 'flatMap'].map((one): [string, Native] => [`${name}.${one}`, (call) => list(through(call))]),
  ]),
)

/** The first object gets what the others have, and whoever holds it sees that. */
const assigned: Native = ({ args }) => {
  const [to, ...rest] = args
  // What is not a known object cannot be written to, so a new one is made from all the arguments.
  if (to?.is !== 'object') return mergedObject(args)
  const { members, open } = mergedObject(rest)
  for (const [name, value] of members) to.members.set(name, value)
  // If the others may have more members than are known, so may the target from now on.
  if (open) to.open = true
  return to
}

/**
 * Names under `calls` are looked up when something is called, those under `members` when it is
 * merely read. JSON is passed through as the value itself, so its shape survives being written and
 * read again.
 */
export const scriptLibrary: Knowledge = {
  calls: {
    ...scriptTexts,
    require: required,
    import: imported,
    ...each(
      'glob.sync glob.globSync glob.glob glob.default.sync fast-glob fast-glob.sync fast-glob.glob globby globby.sync globby.globby globby.globbySync tinyglobby.glob tinyglobby.globSync',
      matched,
    ),
    ...each('Number parseFloat', becomes({ type: 'number' })),
    ...each('parseInt Number.parseInt BigInt', becomes({ type: 'integer' })),
    Boolean: becomes({ type: 'boolean' }),
    'Array.isArray': ({ args: [of] }) =>
      /^(?:list|object|text|function)$/.test(of?.is ?? '')
        ? decided(of!.is === 'list')
        : shaped({ type: 'boolean' }),
    RegExp: ({ args }) => outside('pattern', { args }),
    // `jwt({ secret }).unless({ path: ['/login'] })`: a guard that lets some pass.
    'any.unless': ({ self, args }) => outside('unless', { args, ...(self && { self }) }),
    // `new Map<string, User>()`
    Map: ({ types, tracer }) => ({ ...object([]), ...(types[1] && { each: tracer.instance(types[1]) }) }),
    Date: becomes({ type: 'string', format: 'date-time' }),
    'Object.entries': (call) => entriesOf(opened(call)),
    'Object.values': (call) => list([...membersOf(opened(call)).values()]),
    // A loop over the names of something unknown is gone through, too.
    'Object.keys': (call) => {
      const of = opened(call)
      // An outside value is known by its name, but what it holds is not, so it is treated like
      // something unknown.
      return isKnown(of) && of.is !== 'outside'
        ? list([...membersOf(of).keys()].map(text))
        : list([unknown], true)
    },
    ...collections,
    'Object.create': ({ args }) => ({ ...object([]), like: args.slice(0, 1) }),
    ...each('Object.assign lodash.assign lodash.extend lodash.merge', assigned),
    ...each(
      'Object.freeze Promise.resolve structuredClone Array.from util.promisify',
      (({ args }) => args[0]) as Native,
    ),
    ...each('lodash.pick lodash/pick', (({ args, tracer, module }) => {
      // The names may come in a list or one by one: `pick(user, ['id', 'name'])` and `pick(user,
      // 'id', 'name')` give the same.
      const names = args
        .slice(1)
        .flatMap((one) => (one.is === 'list' ? one.items : [one]))
        .flatMap((one) => plainTextOf(one) ?? [])
      return object(names.map((name) => [name, tracer.member(args[0] ?? unknown, name, module)] as const))
    }) as Native),
    ...each('process.uptime performance.now Math.random Math.max Math.min', () => shaped({ type: 'number' })),
    ...each('Math.round Math.floor Math.ceil Math.trunc', () => shaped({ type: 'integer' })),
    ...each('crypto.randomUUID node:crypto.randomUUID uuid.v4 uuidv4', () =>
      shaped({ type: 'string', format: 'uuid' }),
    ),
    ...each('Object.prototype.hasOwnProperty.call Object.hasOwn', (({ args }) => {
      const one = oneOf(args[0])
      const name = plainTextOf(args[1])
      // The answer is sure only if all members are in sight. An open object, one with another
      // behind it or one whose entries share a type may have more than are listed.
      const isClosed = one.is === 'object' && !one.open && !one.like && !one.each
      return isClosed && name !== undefined ? decided(one.members.has(name)) : unknown
    }) as Native),
    'Promise.all': ({ args }) => args[0],
    'JSON.stringify': ({ args }) => args[0],
    'JSON.parse': ({ args }) => (isKnown(args[0]) ? args[0] : unknown),
    ...each('fs.readdirSync fs.promises.readdir node:fs.readdirSync', listed),
    ...each(
      'fs.lstatSync fs.statSync fs.promises.stat fs.promises.lstat node:fs.lstatSync node:fs.statSync',
      about,
    ),
    'fs.Stats.isFile': isOfKind(true),
    'fs.Stats.isDirectory': isOfKind(false),
    ...each('path.join path.resolve node:path.join node:path.resolve', joinedPath),
    ...each('path.relative node:path.relative path.posix.relative', (({ args }) => {
      // What is not known is passed as `..`, because an empty text would mean the root of the
      // project.
      const [from, to] = args.map((one) => joined('', plainTextOf(one) ?? '..'))
      if (from === undefined || to === undefined) return unknown
      // Only a way down is worked out: from `src` to `src/routes/a.ts` it is `routes/a.ts`. The
      // slash in the test keeps `src2` from counting as a part of `src`.
      return to === from ? text('') : to.startsWith(`${from}/`) ? text(to.slice(from.length + 1)) : unknown
    }) as Native),
    ...each('path.extname node:path.extname', (({ args }) => {
      const path = plainTextOf(args[0])
      // A dot that begins the name starts no ending: `users.test.ts` gives `.ts`, but `.env` gives
      // an empty text.
      return path === undefined ? unknown : text(/(?<=[^/])\.[^./]*$/.exec(path)?.[0] ?? '')
    }) as Native),
    ...each('path.dirname node:path.dirname', (({ args }) => {
      const path = plainTextOf(args[0])
      return path === undefined ? unknown : text(path.replace(/\/[^/]*$/, ''))
    }) as Native),
    ...each('url.fileURLToPath node:url.fileURLToPath', (({ args }) => args[0]) as Native),
    URL: ({ args }) => {
      const [path, from] = args.map(plainTextOf)
      // An address counts from the folder of its base, so the file name is cut off: `/src/app.ts`
      // leaves `/src/`.
      const folder = from?.replace(/[^/]*$/, '')
      // Only a path that begins with a dot, beside a known base, is taken for a file of the
      // project; everything else stays an outside address.
      const found = path?.startsWith('.') && folder ? joined(folder.slice(1), path) : undefined
      return found === undefined ? outside('URL()') : text(`/${found}`)
    },
    ...each('path.basename node:path.basename', (({ args }) => {
      // The ending is cut off only where the name has it: `/src/users.ts` with `.ts` gives
      // `users`. One that is missing or not known cuts nothing.
      const [path, ending = ''] = args.map(plainTextOf)
      const name = path?.split('/').at(-1)
      return name === undefined
        ? unknown
        : text(name.endsWith(ending) ? name.slice(0, name.length - ending.length) : name)
    }) as Native),
    'Date.now': () => shaped({ type: 'integer' }),
  },
  members: {
    'text.length': lengthOfText,
    ...each('path.sep node:path.sep path.posix.sep', () => text('/')),
  },
}
