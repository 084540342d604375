/*
 * Gives values met on a way through a Go program their types, and finds members on what was typed
 * so. ofType turns a declared, made or asserted value into an object and marks it with its type
 * where that is a struct or has methods; ofObject later goes by that mark to find methods,
 * embedded members and fields left out. An interface with a single known implementation becomes a
 * started instance of it, into which implemented can look. A program's own contexts are shared
 * through the kept record of the request.
 */
import { onceIn } from '../../../../base/once-in'
import { type Field, named, type Type, type TypeCode } from '../../../code'
import { type Located, oneOf, type Scope, typedIn, type Value } from '../../../program/values'
import {
  missing,
  Names,
  type Of,
  objectOf,
  plain,
  type Thing,
  unknown,
} from '../../../sign-in/anonymous/things'
import type { Way } from '../../../sign-in/anonymous/way'
import { hasLed, isError, keptFor, listOf, statusIn } from './kept'

const isPlain = /^(?:string|bool|u?int\d*|float\d+|byte|rune|any|error|\[\]byte)$/

/** The fields of what has a type without a name: `var order struct { Number int }`. */
export const shapes = new WeakMap<Thing, readonly Field[]>()

/** Values without names go to the fields in their order. */
function inOrder(fields: readonly Field[], given: Of<'object'>): Of<'object'> {
  // For fields `Name` and `Age`, `User{"Ann", 7}` comes with members `0` and `1`, and gets `Name`
  // and `Age` beside them. The given object itself is changed.
  fields.forEach(({ name }, at) => {
    const value = given.members.get(String(at))
    if (value) given.members.set(name, value)
  })
  return given
}

/** An interface stands for the only type that implements it: `ctx.Value(storeKey{}).(Store)` */
function keeperOf({ tracer }: Way, type: Type, scope: Scope): Thing | undefined {
  const meaning = type.is === 'named' ? tracer.meanings.of(typedIn(scope, type)) : undefined
  const isInterface = meaning?.is === 'defined' && meaning.code.sort === 'interface'
  const typed = isInterface ? tracer.names.methods.keeper(meaning.code) : undefined
  return typed && { is: 'started', value: { is: 'instance', typed } }
}

/** `dep.Tokens().Verify(c)` */
export function implemented(way: Way, of: Thing | undefined, name: string): Thing | undefined {
  if (of?.is !== 'started' || of.value.is !== 'instance') return undefined
  const { type, module } = of.value.typed
  const only = keeperOf(way, type, module.scope)
  return only && way.member(only, name)
}

const contextOf = /"(?:gin|echo|iris)\.Context"|"fiber\.Ctx"/
/**
 * `CurrentUser`, `auth_user` and `AccountID` pass, `UserName` and `Users` don't.
 */
const holdsWho =
  /^(?:current|signed_?in|auth\w*)?_?(?:user|account|member|admin|principal|identity)(?:_?id)?$/i

/** `c.(*shop.Context)`: a context of the program's own, around that of the framework. Nobody has put a user there. */
function asOwnContext(way: Way, context: Of<'object'>, type: Type, scope: Scope): Thing | undefined {
  const { own } = keptFor(way)
  const meaning = way.tracer.meanings.of(typedIn(scope, type))
  if (meaning.is !== 'defined') return undefined
  const { code, module } = meaning
  // Only a struct that embeds the context of a framework counts. For others ofType keeps the value
  // as it was.
  const base = code.bases.find((one) => contextOf.test(JSON.stringify(one)))
  if (!base) return undefined
  const known = own.get(code)
  // The same object for each assertion within a request: a field that middleware sets on it must
  // be there when a handler asserts the type again.
  if (known) return known
  const made: Of<'object'> = {
    ...objectOf({ [baseName(base)]: context, '...': unknown }, (name) =>
      holdsWho.test(name) && code.fields.some((field) => field.name === name)
        ? way.look('user', name)
        : undefined,
    ),
    type: { is: 'type', code, module, statics: new Map() },
  }
  own.set(code, made)
  way.requests.add(made)
  return made
}

/** A type that has `Error() string`. */
function isErrorType({ tracer }: Way, type: Type, scope: Scope): boolean {
  const meaning = type.is === 'named' ? tracer.meanings.of(typedIn(scope, type)) : undefined
  return (
    meaning?.is === 'defined' &&
    tracer.names.methods.methodOf(meaning.module, `${meaning.code.name}.Error`) !== undefined
  )
}

/** `var user User`, `make([]string, 0)`, `&User{}`, `found.(*User)` */
export function ofType(way: Way, made: Thing, type: Type, scope: Scope): Thing {
  if (made === unknown) return keeperOf(way, type, scope) ?? made
  // An error doesn't become a value of another type: unless `err` stands in the written type, it
  // turns into missing where it bears hasLed, and else into an unset value.
  if (made.is === 'object' && isError(made))
    return /err/i.test(JSON.stringify(type)) ? made : made.members.has(hasLed) ? missing : plain(undefined)
  if (type.is === 'nullable') {
    // `var wrong *APIError` waits for what `errors.As` finds.
    const isOpen = made.is === 'plain' && made.value === undefined && !made.isMissed
    const isForError = way.incomplete && isOpen && isErrorType(way, type.of, scope)
    if (isForError) return ofType(way, objectOf({}), type.of, scope)
    // `var user *User` stays unset, as a nil pointer has no fields, while `var user User` goes on
    // below and can become an object.
    return made.is === 'plain' ? made : ofType(way, made, type.of, scope)
  }
  // A missed value isn't taken for an unset one: turning it into an empty list or object would
  // hide that something was missed.
  const isNone = made.is === 'plain' && made.value === undefined && !made.isMissed
  if (isNone && type.is === 'list') return listOf()
  if (isNone && type.is === 'map') return objectOf({})
  // `func list(search string) (users []*User, err error) { …; return }`
  if (isNone && type.is === 'named' && type.name === 'error') return plain(null)
  if (made.is !== 'object' && !isNone) return made
  const whole: Of<'object'> = made.is === 'object' ? made : objectOf({})
  if (type.is === 'object') {
    shapes.set(whole, type.fields)
    return inOrder(type.fields, whole)
  }
  // What has a type already keeps it, so a second assertion doesn't change it.
  if (type.is !== 'named' || isPlain.test(type.name) || whole.type) return made
  if (way.isRequest(whole)) return asOwnContext(way, whole, type, scope) ?? made
  const meaning = way.tracer.meanings.of(typedIn(scope, type))
  // `var body T`, where that is `struct { Name string }`
  if (meaning.is === 'form') return ofType(way, made, meaning.type, scope)
  // `type tokenFinder []string` may have methods, too.
  const own = meaning.is === 'defined' ? meaning : way.tracer.meanings.find(scope.module, type.name)
  if (own?.is !== 'defined' && own?.is !== 'type') return made
  const { code, module } = own
  const hasMethods = () => [...module.methods.keys()].some((one) => one.startsWith(`${code.name}.`))
  // Without fields or methods there is nothing for ofObject to find, so the value stays as it is.
  // The search by prefix, `tokenFinder.`, runs only when the two cheaper tests haven't settled it.
  if (code.sort !== 'class' && code.methods.length === 0 && !hasMethods()) return made
  // A new object, but with the same map of members as the old one: a field set through either
  // shows in both.
  return { ...inOrder(code.fields, whole), type: { is: 'type', code, module, statics: new Map() } }
}

/** `impart.HTTPError{http.StatusNotFound, "Nothing here."}.Status` */
export function listed(items: readonly Thing[], name: string): Thing | undefined {
  // The first item that can be read as a status wins, so `{404, "Nothing here."}` gives 404 for
  // `Status` and nothing for `Message`.
  const status = /status|code/i.test(name) ? items.flatMap((one) => statusIn(one) ?? [])[0] : undefined
  return status === undefined ? undefined : plain(Number(status))
}

/**
 * Go names an embedded field after its type without the package: `gin.Context` is held as
 * `Context`.
 */
const baseName = (type: Type): string => (type.is === 'named' ? type.name.split('.').at(-1)! : '')

/** What a type defines under this name: the same on each execution path. */
function ownMember({ tracer }: Way, { code, module }: Located<'type'>, name: string): Value {
  // Outlives a single way, so what is stored here must depend on the type and the name alone, not
  // on a request.
  const known = membersByType.get(code) ?? new Map<string, Value>()
  membersByType.set(code, known)
  return onceIn(known, name, () =>
    oneOf(tracer.member(tracer.instance({ type: named(code.name), module }), name, module)),
  )
}
const membersByType = new WeakMap<TypeCode, Map<string, Value>>()

/** Methods, members of embedded structs, and fields that were left out. */
export function ofObject(way: Way, of: Of<'object'>, name: string): Thing | undefined {
  if (!of.type) return of.members.has('0') ? listed([...of.members.values()], name) : undefined
  const { code, module } = of.type
  // `type tokenFinder []string` has no fields, but methods.
  const outer =
    code.sort === 'class' ? undefined : way.tracer.names.methods.methodOf(module, `${code.name}.${name}`)
  if (outer) return { is: 'function', code: outer.code, names: new Names(outer.scope), self: of }
  const own = ownMember(way, of.type, name)
  // Tells a method declared on this type from one promoted from an embedded struct. As in Go, the
  // type's own method comes first.
  const isOwn = own.is === 'function' && own.code.receiver?.type === code.name
  if (own.is === 'function' && isOwn)
    return { is: 'function', code: own.code, names: new Names(own.scope), self: of }
  // Embedded values are asked before a promoted method is used, so that it runs with the embedded
  // value as its receiver. One that gives only an unknown or unset value doesn't stop the search.
  for (const base of code.bases) {
    const held = of.members.get(baseName(base))
    const found = held && way.member(held, name)
    if (
      found &&
      !(found.is === 'unknown' && !found.isThere) &&
      !(found.is === 'plain' && found.value === undefined && !found.isMissed)
    )
      return found
  }
  // No embedded value had an answer, so the promoted method runs with the outer object as its
  // receiver.
  if (own.is === 'function') return { is: 'function', code: own.code, names: new Names(own.scope), self: of }
  // A declared field that was left out is unset. Where `...` is among the members, not all of the
  // object is known, and the field stays unknown.
  return code.fields.some((field) => field.name === name) && !of.members.has('...')
    ? plain(undefined)
    : unknown
}
