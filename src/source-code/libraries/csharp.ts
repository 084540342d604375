/*
 * Tells the tracer what common C# library calls and members give back, from text tests and parsers
 * to mediators, mappers, result types and services. The table at the end joins name patterns to
 * natives, which take a call and answer with a value. A request sent to a mediator takes the
 * longest path: its declared answer type is looked up first, and where that is vague, the body of
 * the one method that handles it is traced. Sending also records the request's type, which the
 * validation code later looks up by contract.
 */
import { named, type Parameter, type TypeCode } from '../code'
import { becomes } from '../program/builtins'
import { type Call, type Knowledge, methodsOf, type Native, type Tracing } from '../program/natives'
import { isVague } from '../program/vague'
import {
  constant,
  eitherOf,
  type Located,
  list,
  type Module,
  oneOf,
  outside,
  shaped,
  type Typed,
  text,
  unknown,
  type Value,
} from '../program/values'
import { boolean, each, format, integer, string } from '../types/basics'
import { allGiven } from '../types/csharp'
import { schemasOf } from '../types/schemas'
import { linq } from './csharp-linq'
import { noteSent } from './csharp-validation'
import { compared } from './java'

/** A set of a database context is a list of its things, which has more to offer than others. */
const entity = ({ self, tracer }: Call): Value => tracer.itemsOf(self ?? unknown)[0] ?? unknown

const small = (one: string) => one.toLowerCase()

/** `record GetOrder(int Id) : IRequest<Order>` says what answers it, also through interfaces of the program's own. */
function answerTo(tracer: Tracing, typed: Typed | undefined, depth = 0): Value | undefined {
  const meaning = typed && tracer.meanings.of(typed)
  // Only types that the program defines have bases to look through. The limit ends the search
  // after six levels, also where types build on each other in a circle.
  if (meaning?.is !== 'defined' || depth > 5) return undefined
  for (const base of tracer.meanings.bases(meaning)) {
    const of = tracer.meanings.of(base)
    // `IRequest<Order>` is answered by an `Order`. A bare `IRequest` has no type argument and
    // gives null, which is a definite answer, unlike the `undefined` of a type that is no request
    // at all.
    if (of.is === 'foreign' && /^(?:IRequest|ICommand|IQuery|IStreamRequest)$/.test(of.name))
      return of.of[0] ? tracer.instance(of.of[0]) : constant(null)
    const found = answerTo(tracer, base, depth + 1)
    if (found) return found
  }
  return undefined
}

/** What the only method does that takes such a request: `Task<IResult> Handle(GetOrder request)`. */
function handled(tracer: Tracing, request: Value, typed: Typed | undefined): Value | undefined {
  const meaning = typed && tracer.meanings.of(typed)
  if (meaning?.is !== 'defined') return undefined
  const takes = (module: Module, { type }: Parameter) => {
    const of = type && tracer.meanings.of({ type, module })
    return of?.is === 'defined' && of.code === meaning.code
  }
  // Two results are enough to see whether a handler is the only one. With a second, nothing tells
  // which of them runs, so neither is traced.
  const [found, another] = tracer.program.handling('csharp', meaning.code.name).flatMap((module) =>
    [...module.types.values()].flatMap((type) =>
      type.code.methods.flatMap((code): Located<'function'>[] => {
        const [first] = code.parameters
        if (!/^(?:Handle|Execute)(?:Async)?$/.test(code.name) || !first || !takes(module, first)) return []
        return [{ is: 'function', code, scope: module.scope, self: selfIn(type.code, module) }]
      }),
    ),
  )
  return found && !another ? tracer.call(found, [request], found.scope.module) : undefined
}

/**
 * No handler is constructed here: an instance known by its type alone stands for it while its body
 * is traced.
 */
const selfIn = ({ name }: TypeCode, module: Module): Value => ({
  is: 'instance',
  typed: { type: named(name), module },
})

/** `IRequest<IResult>` and `InvokeAsync<object>(request)` leave it to the code what is answered. */
const saysNothing = (value: Value | undefined): boolean => {
  if (value?.is === 'instance') return isVague(value.typed.type)
  // A constant, such as the null of a bare `IRequest`, counts as said. A missing value counts as
  // saying nothing.
  return value?.is === 'outside' ? isVague(named(value.path)) : value?.is !== 'constant'
}

const sent: Native = ({ tracer, args, types }) => {
  const one = oneOf(args[0])
  const typed =
    one.is === 'object'
      ? one.type
      : one.is === 'instance'
        ? one.typed
        : one.is === 'input'
          ? one.input.typed
          : undefined
  // This comes before the answer is worked out, so the type is recorded even if no handler is
  // found.
  noteSent(tracer, typed)
  // The request's own declaration goes before the type argument of the call, which is used only if
  // no base of the request names an answer.
  const said = answerTo(tracer, typed) ?? (types[0] && tracer.instance(types[0]))
  const made = saysNothing(said) ? handled(tracer, one, typed) : undefined
  // A traced handler replaces a vague answer only if it yields something known. Otherwise the
  // vague one stays, and an opaque result is the last resort.
  return made && made.is !== 'unknown' ? made : (said ?? outside('any.Send()'))
}

/**
 * `result.Match(order => Ok(order), error => NotFound())`: one of them is called. An `ErrorOr<Order>` hands the order to
 * the first, a `OneOf<Order, Refusal>` each its own.
 */
const matched: Native = ({ tracer, self = unknown, args, named, module }) => {
  const one = oneOf(self)
  const types = (one.is === 'outside' && one.types) || []
  // `Match(Right: order => …, Left: error => …)` of an `Either<Error, Order>`
  const inOrder = one.is === 'outside' && one.path === 'Either' ? types.toReversed() : types
  // Positional functions keep their place, while named ones are placed by name, so `Left:` comes
  // second in whatever order they are written.
  const all = [
    ...args.map((to, at) => ({ to, at })),
    ...[...named].map(([name, to]) => ({ to, at: /^(?:left|fail|none|err)/i.test(name) ? 1 : 0 })),
  ]
  const held = (at: number): Value => {
    // `ErrorOr<Order>` has one type for two functions: the first gets an `Order`, the second
    // `unknown`. `OneOf<Order, Refusal>` has two for two, so each gets its own. `Either<Error,
    // Order>` is reversed before, so place 0 gets the `Order`.
    const typed = types.length === all.length || at === 0 ? inOrder[at] : undefined
    return typed ? tracer.instance(typed) : types.length > 0 ? unknown : self
  }
  // Which one runs isn't known here, so the results of all are joined. An argument that isn't a
  // function is its own result.
  return eitherOf(all.map(({ to, at }) => (to.is === 'function' ? tracer.call(to, [held(at)], module) : to)))
}

/** `mapper.Map<OrderDto>(order)` makes one of that type, and `found.Map(Ok)` something of what was found. */
const mapped: Native = ({ tracer, self = unknown, args: [change], types, module }) => {
  if (change?.is === 'text') return undefined
  // `found.Map(Ok)` passes a library method, which is to be called. With exactly one type
  // argument, as in `Map<OrderDto>(value)`, such a value is what gets mapped instead.
  if (change?.is === 'function' || (change?.is === 'outside' && types.length !== 1))
    return tracer.call(change, [self], module)
  // In `Map<Order, OrderDto>(order)` the target comes last.
  const type = types.at(-1)
  return type ? tracer.instance(type) : undefined
}

export const csharpLibrary: Knowledge = {
  types: {
    KeyValuePair: (tracer, [key, value]) => {
      const of = (typed: Typed | undefined) => (typed ? schemasOf(tracer).ofType(typed) : {})
      return allGiven({ key: of(key), value: of(value) })
    },
  },
  calls: {
    ...linq.calls,
    ...methodsOf(['list'], {
      ...each('Update Remove Entry', entity),
    }),
    // Addresses are the same in large and small letters.
    ...methodsOf(['text'], {
      ...each(
        'StartsWith StartsWithSegments',
        compared((whole, part) => small(whole).startsWith(small(part))),
      ),
      EndsWith: compared((whole, part) => small(whole).endsWith(small(part))),
      Contains: compared((whole, part) => small(whole).includes(small(part))),
      Equals: compared((whole, part) => small(whole) === small(part)),
    }),
    ...each('int.Parse long.Parse Convert.ToInt32', becomes(integer)),
    ...each('bool.Parse Convert.ToBoolean', becomes(boolean)),
    ...each(
      'Path.GetFileName Path.GetFileNameWithoutExtension Path.GetExtension string.Join String.Join string.Format String.Format string.Concat Url.Action Url.RouteUrl Url.Content Url.Page',
      () => shaped(string),
    ),
    ...each('Guid.NewGuid', () => shaped(format('uuid'))),
    ...each('any.Send IMediator.Send ISender.Send IMediator.InvokeAsync IMessageBus.InvokeAsync', sent),
    ...each('any.Match any.MatchAsync', matched),
    ...each('any.Map any.MapAsync IMapper.Map any.Adapt', mapped),
    ...each('any.ProjectTo any.ProjectToType', (({ tracer, types: [type] }) =>
      type ? list([tracer.instance(type)], true) : unknown) as Native),
    // `provider.GetServices<IEndpoint>()` has one of each type.
    'any.GetServices': ({ tracer, types: [typed] }) =>
      typed ? tracer.instance({ ...typed, type: named('IEnumerable', [typed.type]) }) : unknown,
    ...each('any.GetRequiredService any.GetService', (({ tracer, types: [typed] }) =>
      typed ? tracer.instance(typed) : unknown) as Native),
    'Task.FromResult': ({ args }) => args[0] ?? unknown,
    ...each('Enumerable.Range', () => list([shaped(integer)], true)),
    ...each('Array.Empty Enumerable.Empty', (({ types, tracer }) =>
      types[0] ? list([tracer.instance(types[0])], true) : unknown) as Native),
  },
  members: {
    ...linq.members,
    ...each('string.Empty String.Empty', () => text('')),
    'Guid.Empty': () => shaped(format('uuid')),
    ...each('DateTime.Now DateTime.UtcNow DateTimeOffset.UtcNow', () => shaped(format('date-time'))),
  },
}
