/*
 * Models how values placed by decorators reach guards while a handler is traced. decoratedBy
 * evaluates the marks above a class or a method and sorts the results into metadata, guards,
 * openness and documented sign-ins. showMetadata then stores the metadata of both under the
 * tracer, and the Reflector natives in metadataCalls answer from that stored pair. It has to run
 * before guard code is traced, since a read with nothing stored gives undefined. The natives for
 * the execution context return marker values, by which a read tells the handler's map from the
 * class's.
 */
import type { Mark } from '../../code'
import type { SignIn } from '../../program/contract'
import { type Call, type Knowledge, methodsOf, type Native, type Tracing } from '../../program/natives'
import { Noted } from '../../program/once'
import {
  allOf,
  isKnown,
  itemsOf,
  list,
  object,
  oneOf,
  outside,
  plainTextOf,
  sure,
  unknown,
  unset,
  type Value,
} from '../../program/values'
import { signInBy } from '../../sign-in/sign-ins'
import { each } from '../../types/basics'
import type { Marked, Marks } from '../marks'

// `@Roles('admin')` puts a value beside a handler, and guards read it there: `reflector.get('roles', context.getHandler())`.

export const context = 'nest.ExecutionContext'
/**
 * A value under this path carries its key and value in `data`, while one under the guards path
 * carries its guards in `args`. Natives below make these values and decoratedBy recognises them by
 * path alone.
 */
const metadata = 'nest.Metadata'
const decorator = 'nest.Decorator'
const guards = 'nest.UseGuards'
export const paramDecorator = 'nest.ParamDecorator'

type Metadata = ReadonlyMap<string, Value>

/** What stands beside the handler that is being read, and beside its class. */
const beside = new Noted<Record<'handler' | 'class', Metadata>>()

export interface Decorated {
  metadata: Metadata
  guards: Value[]
  /** A decorator of a package marks it as public. */
  isOpen: boolean
  /** How people sign in, as the documentation says it. */
  told: SignIn[]
}

/** These say nothing that a guard reads. */
const describes =
  /^(?:Api(?!\w*(?:Auth|Security)$)\w+|Get|Post|Put|Patch|Delete|Head|Options|All|Sse|Controller|Version|HttpCode|Header|Render|Redirect|UseInterceptors|UsePipes|UseFilters)$/

/** What the decorators above a class or a method do for its guards. */
export function decoratedBy(tracer: Tracing, marks: Marks, { marks: all }: Marked): Decorated {
  // Marks that only describe are dropped before anything is evaluated. The lookahead in the
  // pattern spares names ending in Auth or Security, so `ApiTags` is dropped while `ApiBearerAuth`
  // goes on to be looked up in `documented`.
  const made = all.flatMap((mark) => (describes.test(mark.name) ? [] : opened(madeBy(tracer, marks, mark))))
  const isOpen = made.some(({ path }) => saysOpen.test(path))
  const found = new Map<string, Value>()
  for (const one of made) {
    const said = one.path === metadata ? (one.data as { key: string; value: Value }) : undefined
    if (said) found.set(said.key, said.value)
  }
  return {
    metadata: found,
    guards: made.flatMap(({ path, args = [] }) => (path === guards ? args : [])),
    isOpen,
    told: made.flatMap(({ path }) => documented[path.split('.').at(-1)!] ?? []),
  }
}

const documented: Record<string, SignIn> = {
  'ApiBearerAuth()': signInBy('bearerAuth'),
  'ApiBasicAuth()': signInBy('basicAuth'),
}

/**
 * The name must start at a word boundary and end the path as a call: `some-package.Public()` and
 * `some-package.IsPublic()` match, `some-package.PublicRoute()` doesn't.
 */
const saysOpen = /\b(?:Is)?(?:Public|SkipAuth|NoAuth|Unprotected|Allow(?:Any|Anonymous))\(\)$/

function madeBy(tracer: Tracing, { scope }: Marks, { name, args }: Mark): Value {
  const { module } = scope
  const [first = '', ...rest] = name.split('.')
  const start = tracer.names.find(module, first, 'value')
  // A dotted name is walked part by part: `Auth.Public` is found as `Auth`, then as its member
  // `Public`.
  const maker = start && rest.reduce((of, part) => tracer.member(of, part, module), start)
  // `const Public = SetMetadata('public', true)` is a decorator already.
  const isMade = !maker || oneOf(maker).is === 'outside' ? isDecorating(oneOf(maker)) : false
  if (!maker || isMade) return maker ?? unknown
  return tracer.call(
    maker,
    args.map(({ value }) => tracer.evaluate(value, scope)),
    module,
  )
}

const isDecorating = (one: Value) => one.is === 'outside' && (one.path === metadata || one.path === guards)

/** `applyDecorators(SetMetadata('roles', roles), UseGuards(RolesGuard))` */
const opened = (value: Value): Extract<Value, { is: 'outside' }>[] =>
  allOf(value).flatMap((one) =>
    one.is === 'list' ? one.items.flatMap(opened) : one.is === 'outside' ? [one] : [],
  )

/**
 * Both parameters have the same type, so the compiler won't notice when the method's part and the
 * class's part are swapped.
 */
export const showMetadata = (tracer: Tracing, handler: Decorated, type: Decorated): void => {
  beside.set(tracer, { handler: handler.metadata, class: type.metadata })
}

/** A key may be a text, a symbol with a name, or a decorator that Nest has made. */
function keyIn(value: Value | undefined): string | undefined {
  const one = oneOf(value)
  if (one.is !== 'outside') return plainTextOf(one)
  // A text in `data` marks a decorator made by `Reflector.createDecorator`, and that text, its
  // module path and line, is the key. Otherwise the first argument names it, as for a symbol.
  return typeof one.data === 'string' ? one.data : plainTextOf(one.args?.[0])
}

/** What is read there surely is that, or surely is not there. */
const surely = (value: Value | undefined): Value => {
  const one = oneOf(value)
  if (!value) return unset
  // Whatever it is, it is there.
  if (!isKnown(one)) return { is: 'list', items: [one], open: true, isSure: true }
  if (one.is === 'text') return sure(one.text)
  // The copy leaves the stored value unchanged when it is marked as sure. Values of other kinds
  // are handed on as they came, with their alternatives.
  return one.is === 'constant' || one.is === 'list' ? { ...one, isSure: true } : value
}

/**
 * Gives the stored values for a key, the handler's before the class's, so that taking the first
 * lets a handler override its class. An empty list means that the key isn't there; undefined means
 * that no metadata is stored or the key can't be read.
 */
const found = ({ tracer, args: [key, from] }: Call): Value[] | undefined => {
  const all = beside.in(tracer)
  const name = keyIn(key)
  if (!all || name === undefined) return undefined
  const places = from?.is === 'list' ? from.items : [from]
  const isNamed = (place: string) => places.some((one) => one?.is === 'outside' && one.path === place)
  const isHandler = isNamed('nest.Handler')
  // With `[context.getHandler(), context.getClass()]` both maps are asked, with
  // `context.getClass()` alone only the class's, and with neither recognised both again.
  const isClass = isNamed('nest.Class')
  // Of places that can't be told apart, it may be either.
  const asked = [
    ...(isHandler || !isClass ? [all.handler] : []),
    ...(isClass || !isHandler ? [all.class] : []),
  ]
  return asked.flatMap((one) => one.get(name) ?? [])
}

const read: Native = (call) => {
  const all = found(call)
  return all && surely(all[0])
}

export const metadataCalls: Knowledge['calls'] = {
  '@nestjs/common.SetMetadata': ({ args: [key, value = unknown] }) => {
    const name = keyIn(key)
    return name === undefined ? unknown : outside(metadata, { data: { key: name, value } })
  },
  '@nestjs/common.createParamDecorator': ({ args }) => outside(paramDecorator, { args }),
  '@nestjs/common.UseGuards': ({ args }) => outside(guards, { args }),
  '@nestjs/core.Reflector.createDecorator': ({ module, line }) =>
    outside(decorator, { data: `${module.path}:${line}` }),
  // The decorator's own `data` becomes the key, the same text that keyIn reads from
  // `reflector.get(Roles, …)`, so writing and reading meet.
  [decorator]: ({ data, args: [value = unset] }) => outside(metadata, { data: { key: data, value } }),
  ...each(
    '@nestjs/core.Reflector.get @nestjs/core.Reflector.getAllAndOverride @nestjs/core.Reflector.getAll Reflect.getMetadata',
    read,
  ),
  '@nestjs/core.Reflector.getAllAndMerge': (call) => {
    const all = found(call)
    // Lists are joined and single values added as they stand: `['admin']` on the method and
    // `['user']` on the class give `['admin', 'user']`.
    return all && surely(list(all.flatMap((one) => (one.is === 'list' ? itemsOf(one) : [one]))))
  },
  ...methodsOf([context], {
    switchToHttp: ({ self }) => self,
    getType: () => sure('http'),
    getRequest: () => outside('express.Request'),
    getResponse: () => outside('express.Response'),
    getArgs: () => list([outside('express.Request'), outside('express.Response')]),
    // Index 0 gives the request. Any other index, also one that isn't known, gives the response.
    getArgByIndex: ({ args: [at] }) =>
      outside(at?.is === 'constant' && at.value === 0 ? 'express.Request' : 'express.Response'),
    getHandler: () => outside('nest.Handler'),
    getClass: () => outside('nest.Class'),
    getContext: () => object([['req', outside('express.Request')]]),
  }),
  '@nestjs/graphql.GqlExecutionContext.create': ({ args }) => args[0],
}
