import { becomes, entriesOf, mergedObject } from '../program/builtins'
import { joined } from '../program/links/paths'
import type { Knowledge, Native } from '../program/natives'
import {
  decided,
  isKnown,
  list,
  membersOf,
  object,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  text,
  unknown,
} from '../program/values'
import { each } from '../types/basics'
import { lengthOfText, scriptTexts } from './script-texts'

const required: Native = ({ tracer, args, module }) => {
  const name = plainTextOf(args[0])
  if (name === undefined) return unknown
  const other = tracer.names.moduleAt(name, module)
  if (!other) return outside(name)
  return tracer.names.exported(other, '*', 'value') ?? { is: 'module', modules: [other] }
}

/** Files of a folder of the project are as known as its code. */
const listed: Native = ({ tracer, args }) => {
  const folder = plainTextOf(args[0])
  const path = folder === undefined ? undefined : joined('', folder)
  if (path === undefined) return unknown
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
  const isFile = tracer.program.has(path)
  return outside('fs.Stats', { data: isFile })
}

const isOfKind =
  (isFile: boolean): Native =>
  ({ self }) => {
    const one = oneOf(self)
    return one.is === 'outside' && typeof one.data === 'boolean' ? decided(one.data === isFile) : unknown
  }

const joinedPath: Native = ({ args }) => {
  const parts = args.map(plainTextOf)
  return parts.includes(undefined) ? unknown : text(parts.join('/').replace(/\/{2,}/g, '/'))
}

/** The first object gets what the others have, and whoever holds it sees that. */
const assigned: Native = ({ args }) => {
  const [to, ...rest] = args
  if (to?.is !== 'object') return mergedObject(args)
  const { members, open } = mergedObject(rest)
  for (const [name, value] of members) to.members.set(name, value)
  if (open) to.open = true
  return to
}

export const scriptLibrary: Knowledge = {
  calls: {
    ...scriptTexts,
    require: required,
    ...each('Number parseFloat', becomes({ type: 'number' })),
    ...each('parseInt Number.parseInt BigInt', becomes({ type: 'integer' })),
    Boolean: becomes({ type: 'boolean' }),
    RegExp: ({ args }) => outside('pattern', { args }),
    // `jwt({ secret }).unless({ path: ['/login'] })`: a guard that lets some pass.
    'any.unless': ({ self, args }) => outside('unless', { args, ...(self && { self }) }),
    // `new Map<string, User>()`
    Map: ({ types, tracer }) => ({ ...object([]), ...(types[1] && { each: tracer.instance(types[1]) }) }),
    Date: becomes({ type: 'string', format: 'date-time' }),
    'Object.entries': ({ args }) => entriesOf(args[0]),
    'Object.values': ({ args }) => list([...membersOf(args[0]).values()]),
    // A loop over the names of something unknown is gone through, too.
    'Object.keys': ({ args: [of] }) =>
      isKnown(of) && of.is !== 'outside' ? list([...membersOf(of).keys()].map(text)) : list([unknown], true),
    'Object.create': ({ args }) => ({ ...object([]), like: args.slice(0, 1) }),
    ...each('Object.assign lodash.assign lodash.extend lodash.merge', assigned),
    ...each(
      'Object.freeze Promise.resolve structuredClone Array.from util.promisify',
      (({ args }) => args[0]) as Native,
    ),
    ...each('lodash.pick lodash/pick', (({ args, tracer, module }) => {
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
    ...each('path.dirname node:path.dirname', (({ args }) => {
      const path = plainTextOf(args[0])
      return path === undefined ? unknown : text(path.replace(/\/[^/]*$/, ''))
    }) as Native),
    ...each('url.fileURLToPath node:url.fileURLToPath', (({ args }) => args[0]) as Native),
    URL: ({ args }) => {
      const [path, from] = args.map(plainTextOf)
      const folder = from?.replace(/[^/]*$/, '')
      const found = path?.startsWith('.') && folder ? joined(folder.slice(1), path) : undefined
      return found === undefined ? outside('URL()') : text(`/${found}`)
    },
    ...each('path.basename node:path.basename', (({ args }) => {
      const [path, ending = ''] = args.map(plainTextOf)
      const name = path?.split('/').at(-1)
      return name === undefined
        ? unknown
        : text(name.endsWith(ending) ? name.slice(0, name.length - ending.length) : name)
    }) as Native),
    'Date.now': () => shaped({ type: 'integer' }),
  },
  members: { 'text.length': lengthOfText },
}
