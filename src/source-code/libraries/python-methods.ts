import type { Call, Native, Tracing } from '../program/natives'
import {
  decided,
  isKnown,
  type Located,
  list,
  oneOf,
  type Typed,
  text,
  textOf,
  unknown,
  type Value,
} from '../program/values'
import { each } from '../types/basics'

// Programs may note something at their methods, with decorators of their own, and look for it later.

const ownerOf = (value: Value | undefined): Typed | undefined => {
  const one = oneOf(value)
  return one.is === 'object' ? one.type : one.is === 'instance' ? one.typed : undefined
}

/** The names of all methods that an object has, those of its own class first. */
function namesOf(tracer: Tracing, typed: Typed | undefined, depth = 0): string[] {
  const meaning = typed && tracer.meanings.of(typed)
  if (meaning?.is !== 'defined' || depth > 10) return []
  const above = tracer.meanings.bases(meaning).flatMap((base) => namesOf(tracer, base, depth + 1))
  return [...new Set([...meaning.code.methods.map(({ name }) => name), ...above])]
}

/** A method with all that its decorators have noted there. */
function noted(tracer: Tracing, method: Located<'function'>): Value {
  const { module } = method.scope
  return method.code.marks.toReversed().reduce<Value>((value, mark) => {
    const decorator = mark.value && oneOf(tracer.evaluate(mark.value, module.scope))
    if (decorator?.is !== 'function') return value
    const made = oneOf(tracer.call(decorator, [value], module))
    return made.is === 'function' ? made : value
  }, method)
}

function methodOf({ tracer, module }: Call, owner: Value, name: string): Value {
  const found = tracer.member(owner, name, module)
  return ownerOf(owner) && found.is === 'function' ? noted(tracer, { ...found, self: owner }) : found
}

/** An attribute that was never set on a function is missing. */
const isMissing = (owner: Value, found: Value) =>
  !isKnown(found) || (owner.is === 'function' && isUnsaid(owner, found))

const isUnsaid = (owner: Value, found: Value) => found.is === 'outside' && found.self === owner

const attribute: Native = (call) => {
  const [owner = unknown, said, usual] = call.args
  const name = textOf(said)
  const found = name ? methodOf(call, owner, name) : unknown
  // `getattr(app, 'PluginMeta', None)`: a class within a class is the program's own, and some have none.
  if (name && usual && /^[A-Z][a-z]/.test(name) && owner.is === 'object' && isUnsaid(owner, found))
    return { ...usual, isSure: true } as Value
  if (!name || !isMissing(owner, found)) return found
  if (usual?.is !== 'constant' || usual.value !== null) return usual ?? found
  if (owner.is === 'function') return { ...usual, isSure: true }
  // `getattr(order, 'count', None)`: a query may have added that.
  return owner.is === 'unknown' || owner.is === 'instance' ? unknown : usual
}

/** All that a module has, as pairs of a name and what it stands for. */
function namedIn(tracer: Tracing, { modules }: Located<'module'>): Value[] {
  for (const one of modules) tracer.run(one)
  const all = modules.flatMap(({ scope, types }) => [...types, ...scope.names])
  return all.map(([name, value]) => list([text(name), value]))
}

const isOfKind = (value: Value | undefined, kind: RegExp): Value | undefined =>
  value && /^(?:type|function|text|list|constant)$/.test(value.is) ? decided(kind.test(value.is)) : undefined

export const methodCalls: Record<string, Native> = {
  getattr: attribute,
  hasattr: ({ tracer, module, args: [owner = unknown, said] }) => {
    const name = textOf(said)
    // `hasattr(View, 'process')`; what packages put into a class can't be told.
    if (owner.is === 'type' && name && tracer.member(owner, name, module).is === 'function')
      return decided(true)
    if (owner.is !== 'function' || !name) return undefined
    return decided(!isMissing(owner, tracer.member(owner, name, module)))
  },
  dir: ({ tracer, args }) => list(namesOf(tracer, ownerOf(args[0])).map(text)),
  'inspect.isclass': ({ args }) => isOfKind(args[0], /^type$/),
  ...each('inspect.isfunction inspect.isroutine', (({ args }) => isOfKind(args[0], /^function$/)) as Native),
  callable: ({ args }) => isOfKind(args[0], /^(?:type|function)$/),
  // `for name, method in inspect.getmembers(self, inspect.ismethod)`
  'inspect.getmembers': (call) => {
    const owner = oneOf(call.args[0])
    if (owner.is === 'module') return list(namedIn(call.tracer, owner))
    const names = namesOf(call.tracer, ownerOf(owner)).filter((name) => !name.startsWith('__'))
    return list(names.map((name) => list([text(name), methodOf(call, owner, name)])))
  },
}
