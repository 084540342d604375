/*
 * Runs the syntax tree of a function on partly known values and sums up how the function can end.
 * anonymousIn starts the walk and turns its ends into an Outcome; endsOf sets up the names of one
 * function and sends its body through block and evaluate, and resultOf calls endsOf again for
 * functions of the project that are called. A `return` or a failing `?` records an end and throws
 * `left`, which oneWayOf or endsOf catches. All functions on the way share one Clues object, so
 * reads, flags and steps add up across calls, while each has ends of its own.
 */
import type { Tracing } from '../../../program/natives'
import { itemsOf, type Located, oneOf, plainTextOf } from '../../../program/values'
import { isHarmless } from '../../../sign-in/names'
import { parse, type Syntax } from '../../../syntax'
import { refuses } from '../words'
import { bodyOf, functionAt, keyOf, readerOf, typeNamed, valueAt } from './named-code'
import { asTyped, instanceOf, ofRequest, tokenIn } from './parameters'
import { fits } from './patterns'
import { askedOf } from './requests'
import {
  agreed,
  type Clues,
  choose,
  type End,
  errorOf,
  handedOn,
  isError,
  isRefusal,
  leave,
  left,
  type Names,
  no,
  nothing,
  oneWayOf,
  type Thing,
  tried,
  unsure,
  type Walk,
  yes,
} from './things'
import { answersError, asksIfSet, handsOn, leadsToSignIn, ofNext, refusesByName } from './words'
import { ofWrapped } from './wrapped'

// What becomes of an anonymous request in a function of Rust. Its syntax says when a function is left, and what with:
// `?`, `let Some(user) = … else { … }`, `ok_or`. A function is followed with a request that shows nothing of who sends it.

export interface Outcome extends Clues {
  /** All ways end with an error. */
  fails: boolean
  /** Some way refuses the request for who sends it. */
  mayRefuse: boolean
  /** It always passes the request to the next handler. */
  passes: boolean
  /** It never passes the request on. */
  keeps: boolean
  /** What it gives back where it doesn't fail. */
  gives: Thing
}
/**
 * The function asked about has depth 0, so calls are followed down to depth 7 and give unsure at
 * depth 8. This also stops functions that call themselves.
 */
const deepest = 7
/**
 * The count lies in the shared clues, so it bounds the whole walk and not one function. Past it,
 * evaluate answers unsure without looking at the node.
 */
const mostSteps = 20_000

export function anonymousIn(
  tracer: Tracing,
  code: Located<'function'>,
  given: readonly Thing[] = [],
  address?: string,
): Outcome {
  const clues: Clues = { reads: [], asking: new Set(), lacking: new Set(), steps: 0, address }
  const ends = endsOf(tracer, code, given, undefined, clues, 0)
  // An end marked isOther, such as the chance that `?` fails on an unknown value, says nothing
  // about the sender. A function that hands the request on and has one such end still `passes`.
  const told = ends.filter(({ isOther }) => !isOther)
  const errors = told.filter(({ thing }) => isError(thing))
  const fine = ends.filter(({ thing }) => !isError(thing))
  // `fails` asks for at least one told error, so a body that does nothing but panic isn't counted
  // as failing.
  return {
    ...clues,
    fails: fine.length === 0 && errors.length > 0,
    mayRefuse:
      errors.some(({ thing }) => isRefusal(thing)) || ends.some(({ thing }) => thing.fields?.has('?')),
    passes: told.every(({ thing, isPassed }) => isPassed && !isError(thing)),
    keeps: !told.some(({ thing, isPassed }) => isPassed && !isError(thing)),
    gives: agreed(fine.map(({ thing }) => thing)),
  }
}

/**
 * The parameter `self` is the value before the dot of a method call, whereas `self` in the walk is
 * the type that `Self` stands for.
 */
function endsOf(
  tracer: Tracing,
  code: Located<'function'>,
  given: readonly (Thing | undefined)[],
  self: Thing | undefined,
  clues: Clues,
  depth: number,
): End[] {
  const { module } = code.scope
  const body = bodyOf(tracer, code)
  const owner = code.code.receiver ? tracer.meanings.find(module, code.code.receiver.type) : undefined
  const walk: Walk = {
    tracer,
    code,
    self: owner?.is === 'type' ? owner : undefined,
    ends: [],
    clues,
    depth,
  }
  // One unsure end is given instead of an empty list, because `every` holds for an empty list and
  // anonymousIn would then report that a function it couldn't follow passes the request on.
  if (!body || depth > deepest) return [{ thing: unsure, isPassed: false }]
  // The mark lives among the names, under a key that no identifier of Rust can have, so branches
  // treat it like a variable. If one branch hands the request on and another doesn't, `yes` and
  // `no` merge to unsure, and isPassed is false.
  const names: Names = new Map([[handedOn, no]])
  if (self) names.set('self', self)
  for (const [index, { name, type }] of code.code.parameters.entries()) {
    // Arguments belong to parameters by position. One that is missing, or of which no state,
    // content, fields or text is known, gives way to what the declared type says.
    const known = given[index]
    names.set(
      name,
      known && (known.is || known.of || known.fields || known.text)
        ? known
        : (tokenIn(walk, type) ?? instanceOf(tracer, type, module)),
    )
  }
  try {
    const value = block(walk, names, body)
    walk.ends.push({ thing: value, isPassed: names.get(handedOn) === yes })
  } catch (error) {
    // `left` means that the end has been recorded already. Any other error is a failure of the
    // walk itself and must not be swallowed.
    if (error !== left) throw error
  }
  return walk.ends
}

function block(walk: Walk, names: Names, node: Syntax): Thing {
  // Names first met inside the block vanish with the copy. Those known outside, the mark for a
  // request handed on among them, are written back at the end, even when the block is left by a
  // throw.
  const own: Names = new Map(names)
  let last: Thing = unsure
  try {
    for (const one of node.children) {
      if (/comment$|^attribute_item$/.test(one.type)) continue
      // `{ check() }` has the value of the call, `{ check(); }` has none, so the semicolon must
      // not let an inner result through as the value of the block.
      const isValue = !one.text.endsWith(';')
      last = evaluate(walk, own, one.type === 'expression_statement' ? one.children[0] : one)
      if (!isValue) last = unsure
    }
    return last
  } finally {
    for (const name of names.keys()) if (own.get(name) !== names.get(name)) names.set(name, own.get(name)!)
  }
}

function holds(walk: Walk, names: Names, test: Syntax | undefined): boolean | undefined {
  if (!test) return undefined
  if (test.type === 'let_condition')
    return fits(names, test.get('pattern'), evaluate(walk, names, test.get('value')))
  if (test.type === 'let_chain') {
    // Each part is evaluated in order, so later ones see the names that earlier ones set. One
    // false decides even beside an unknown: false and undefined give false, true and undefined
    // give undefined.
    const all = test.children.map((one) => holds(walk, names, one))
    return all.includes(false) ? false : all.includes(undefined) ? undefined : true
  }
  const { is } = evaluate(walk, names, test)
  return is === 'true' ? true : is === 'false' ? false : undefined
}

function evaluate(walk: Walk, names: Names, node: Syntax | undefined): Thing {
  if (!node || ++walk.clues.steps > mostSteps) return unsure
  const of = (field: string) => evaluate(walk, names, node.get(field))
  switch (node.type) {
    case 'expression_statement':
    case 'parenthesized_expression':
    case 'await_expression':
      return evaluate(walk, names, node.children[0])
    case 'reference_expression':
      return of('value')
    case 'block':
      return block(walk, names, node)
    case 'async_block':
    case 'unsafe_block':
      return evaluate(walk, names, node.first('block'))
    case 'identifier':
    case 'self': {
      // A local name wins over a constant of the program; the constant is looked up only when the
      // name isn't known here.
      const text = names.has(node.text) ? undefined : keyOf(walk, names, node)
      return node.text === 'None' ? nothing : text ? { text } : (names.get(node.text) ?? unsure)
    }
    case 'boolean_literal':
      return node.text === 'true' ? yes : no
    case 'unary_expression': {
      const value = evaluate(walk, names, node.children[0])
      if (!node.text.startsWith('!')) return value
      // A lookup that gave nothing counts as false under `!`. Other operators, as in `*user`, pass
      // the value of their operand on.
      return value.is === 'true' ? no : value.is === 'false' || value.is === 'none' ? yes : unsure
    }
    case 'string_literal':
      return { text: node.text.replace(/^b?"|"$/g, '') }
    case 'binary_expression':
      return compared(walk, names, node)
    case 'let_declaration': {
      const value = asTyped(of('value'), node.get('type')?.text ?? '')
      const alternative = node.get('alternative')
      const isFitting = fits(names, node.get('pattern'), value)
      // For `let Some(user) = find() else { return … }`, nothing leads into the `else` block alone
      // and a known `Some` skips it. An unknown value goes both ways; if the `else` way leaves,
      // what follows is judged with the names of the fitting way alone. The pattern has set its
      // names before, so both ways start with them.
      if (!alternative || isFitting === true) return unsure
      const leaving = (own: Names) => block(walk, own, alternative.first('block') ?? alternative)
      if (isFitting === false) return leaving(names)
      return oneWayOf(names, [leaving, () => unsure])
    }
    case 'assignment_expression': {
      const value = of('right')
      const name = node.get('left')
      // Assigning to a field, as in `self.user = found`, evaluates the right side but changes no
      // known value.
      if (name?.type === 'identifier') names.set(name.text, value)
      return unsure
    }
    case 'return_expression':
      return leave(walk, names, evaluate(walk, names, node.children[0]))
    case 'try_expression':
      return tried(walk, names, evaluate(walk, names, node.children[0]))
    case 'if_expression':
      // In `if let Some(user) = …`, the name `user` is set in the copy that the test and the
      // consequence share, so the other branch doesn't see it. Without an `else`, that branch
      // gives unsure.
      return choose(
        names,
        (own) => holds(walk, own, node.get('condition')),
        (own) => evaluate(walk, own, node.get('consequence')),
        (own) => evaluate(walk, own, node.get('alternative')?.children[0]),
      )
    case 'match_expression':
      return matched(walk, names, of('value'), node.get('body')?.children ?? [])
    case 'for_expression': {
      // With known texts the body runs once for each, in order. For the address `/health` and the
      // list `["/login", "/health"]`, a body `if path == free { return … }` goes on after the
      // first text and leaves at the second. If the texts aren't known, the body may run or not,
      // and both are followed.
      const all = textsIn(walk, names, node.get('value'))
      if (!all) return oneWayOf(names, [(own) => evaluate(walk, own, node.get('body')), () => unsure])
      for (const text of all)
        choose(
          names,
          (own) => fits(own, node.get('pattern'), { text }),
          (own) => evaluate(walk, own, node.get('body')),
          () => unsure,
        )
      return unsure
    }
    case 'while_expression':
    case 'loop_expression':
      // One round stands for all of them and is merged with no round, so a variable that the body
      // changes is known afterwards only if both agree.
      return oneWayOf(names, [(own) => evaluate(walk, own, node.get('body')), () => unsure])
    case 'struct_expression':
      return structOf(walk, names, node)
    case 'field_expression': {
      const { fields, is } = of('value')
      const name = node.get('field')?.text ?? ''
      if (fields?.get(name)?.is === 'none') walk.clues.lacking.add(name)
      // `parts.headers`, and what a type of the program keeps of who sends a request
      return fields?.get(name) ?? (is === 'request' ? { is } : asksIfSet.test(name) ? yes : unsure)
    }
    case 'call_expression':
      return called(walk, names, node)
    case 'scoped_identifier':
    case 'tuple_expression':
      // `StatusCode::UNAUTHORIZED`, `(StatusCode::FORBIDDEN, "not you")`
      if (/\bStatus(?:Code)?::/.test(node.text) && refuses.test(node.text)) return errorOf(walk, node.text)
      return { text: keyOf(walk, names, node) }
    case 'array_expression':
      return { items: node.children.map((one) => evaluate(walk, names, one)) }
    case 'macro_invocation':
      return ofMacro(walk, names, node)
    // A `return` or `?` in a closure ends the closure and not the function around it, so its body
    // isn't followed where it is written. anyOf follows the one it gets.
    case 'closure_expression':
    case 'function_item':
    case 'use_declaration':
      return unsure
    default:
      // The value is unknown, but the parts are still evaluated for their effects: a `?` or a
      // header lookup inside must leave its ends and clues.
      for (const one of node.children) evaluate(walk, names, one)
      return unsure
  }
}

function matched(walk: Walk, names: Names, thing: Thing, arms: readonly Syntax[]): Thing {
  const ways: ((own: Names) => Thing)[] = []
  for (const arm of arms) {
    if (arm.type !== 'match_arm') continue
    const pattern = arm.get('pattern')
    const test = pattern?.get('condition')
    // The first match is made on a copy, since the guard needs the names of the pattern and an arm
    // that is dropped must not leave any behind. The way that is taken matches again on the names
    // it gets.
    const own: Names = new Map(names)
    const isOfKind = fits(own, pattern?.children[0], thing)
    const isMeant = test && isOfKind !== false ? holds(walk, own, test) : true
    if (isOfKind === false || isMeant === false) continue
    const isFitting = isMeant && isOfKind
    ways.push((own) => {
      fits(own, pattern?.children[0], thing)
      return evaluate(walk, own, arm.get('value'))
    })
    // Arms after one that surely fits can't be reached. For nothing, `Some(user)` is dropped and
    // `None` ends the search, so one way remains; for an unknown value both are kept. An arm with
    // a guard that can't be told is kept as well, without ending the search.
    if (isFitting === true) break
  }
  return ways.length === 1 ? ways[0]!(names) : oneWayOf(names, ways)
}

function structOf(walk: Walk, names: Names, node: Syntax): Thing {
  const fields = new Map<string, Thing>()
  for (const one of node.get('body')?.children ?? []) {
    const value = one.get('value')
    if (one.type === 'shorthand_field_initializer')
      fields.set(one.text, evaluate(walk, names, one.children[0]))
    else if (one.get('field')) fields.set(one.get('field')!.text, evaluate(walk, names, value))
  }
  const type = typeNamed(walk, node.get('name')?.text ?? '')
  // The value exists whatever its fields lack, so it is `there` and not nothing. The type lets a
  // later method call find its function.
  return { is: 'there', fields, ...(type && { type }) }
}

function compared(walk: Walk, names: Names, node: Syntax): Thing {
  const operator = node.get('operator')?.text
  const one = evaluate(walk, names, node.get('left'))
  if (operator === '&&' || operator === '||') {
    // This is the value that settles the result alone: `false && x` is false and `true || x` is
    // true, without a look at the right side.
    const enough = operator === '&&' ? 'false' : 'true'
    if (one.is === enough) return one
    // The right side may not run at all, so its assignments stay in a copy. Its clues and ends are
    // still kept.
    const other = evaluate(walk, new Map(names), node.get('right'))
    if (other.is === enough) return other
    // `true && x` and `false || x` come down to `x`; with an unknown left side the result stays
    // open.
    return one.is === 'true' || one.is === 'false' ? other : unsure
  }
  const other = evaluate(walk, names, node.get('right'))
  // What a browser asks beforehand is no call of an operation.
  if (/\bMethod::OPTIONS\b/.test(node.text)) return operator === '==' ? no : yes
  if (one.text !== undefined && other.text !== undefined)
    return (one.text === other.text) === (operator === '==') ? yes : no
  // `Some` never equals `None`.
  const isApart = (one.is === 'none' && other.of) || (other.is === 'none' && one.of)
  if (!isApart) return unsure
  return operator === '==' ? no : operator === '!=' ? yes : unsure
}

function called(walk: Walk, names: Names, node: Syntax): Thing {
  const whole = node.get('function')
  const to = whole?.type === 'generic_function' ? whole.get('function') : whole
  const types = (whole?.get('type_arguments') ?? to?.get('path')?.get('type_arguments'))?.text ?? ''
  const args = (node.get('arguments')?.children ?? []).filter(({ type }) => !/comment$/.test(type))
  const path = to?.text ?? ''
  const last = path.split('::').at(-1)!
  if (leadsToSignIn.test(node.text)) return { is: 'refusal' }
  if (/^(?:\w+::)*(?:Some|Ok|Success)$/.test(path)) return { of: evaluate(walk, names, args[0]) }
  if (/^(?:\w+::)*(?:Err|Error|Failure|Forward)$/.test(path)) {
    // A refusal in the argument is kept. Otherwise the words of the whole call decide, so the name
    // of an error can tell what its value doesn't.
    const inner = evaluate(walk, names, args[0])
    return inner.is === 'refusal' ? inner : errorOf(walk, node.text)
  }
  // `ready(x)` and `Box::pin(x)` are as good as `x`, while the lower-case `ok(x)` wraps it as
  // `Ok(x)` does.
  if (/^(?:\w+::)*(?:ready|ok|pin|Box::new|Arc::new)$/.test(path)) {
    const inner = evaluate(walk, names, args[0])
    return last === 'ok' ? { of: inner } : inner
  }
  // This goes before the arguments are evaluated, because `method` does that itself; twice would
  // record their ends twice.
  if (to?.type === 'field_expression') return method(walk, names, to, types, args)
  const given = args.map((arg) => evaluate(walk, names, arg))
  // `Authorization::<Bearer>::parse(request)`
  if (/\bAuthorization::<\s*(?:Bearer|Basic)/.test(path)) return readAs(walk, path)
  if (answersError.test(path)) return { is: 'error' }
  // `cookies_of(&parts.headers)`: a function of the program may read cookies.
  if (/cookies/i.test(last) && given.some(({ is }) => is === 'request')) return { is: 'request' }
  // A function of the project is followed rather than judged by its name. The tests further down
  // apply to calls for which none was found.
  const code = functionAt(walk, to, path)
  if (code) return resultOf(walk, code, given, undefined)
  // `#[derive(Default)]` writes this one.
  const owner = /^(?:default|new)$/.test(last) ? typeNamed(walk, path.split('::').at(-2) ?? '') : undefined
  if (owner) return { is: 'there', type: owner }
  // `Visitor(request.get_session())`, `Guest(headers.get(AUTHORIZATION))`
  const around =
    to?.type === 'identifier' &&
    given.some(({ is }) => is === 'session' || is === 'none') &&
    typeNamed(walk, path)
  // The fields of a tuple struct are named by position. `Guest(headers.get(AUTHORIZATION))` keeps
  // nothing under `0`, and reading `guest.0` later adds `0` to `lacking`.
  if (around) return { is: 'there', type: around, fields: new Map(given.map((one, at) => [String(at), one])) }
  // `InternalError::from_response(error, response)`
  if (last === 'from_response') return given.find(isRefusal) ?? unsure
  // `ServiceResponse::new(request, HttpResponse::Conflict().finish())`
  if (/\bServiceResponse::new$/.test(path)) return given[1] ?? unsure
  if (/^from_request/.test(last)) return readAs(walk, path.replace(/::from_request\w*$/, '') + types)
  if (given.some(({ is }) => is === 'request') && !isHarmless(path)) walk.clues.isShown = true
  return refuses.test(path) ? errorOf(walk, path) : unsure
}

/** `TypedHeader::<Authorization<Bearer>>::from_request_parts(parts, state)`, `parts.extract::<CookieJar>()` */
function readAs(walk: Walk, types: string): Thing {
  const { tracer, clues, code } = walk
  // `<(Visitor, Query<Order>)>::from_request(request, payload)` fails if one of them does.
  const [, several] = /^<\s*\(([^()]*)\)\s*>$/.exec(types) ?? []
  if (several) {
    // A comma inside angle brackets doesn't split: `Visitor, Query<A, B>` gives two types.
    const all = several.split(/,(?![^<]*>)/).filter((one) => one.trim())
    const read = all.map((one) => readAs(walk, one.trim()))
    return read.find((one) => one.is === 'error' || isRefusal(one)) ?? unsure
  }
  if (/Authorization|Bearer|BasicAuth/.test(types)) {
    clues.asking.add(code)
    // The name is assumed from the type, so it is added only where no read has been noted yet.
    if (clues.reads.length === 0) clues.reads.push({ place: 'header', name: 'Authorization' })
    return { is: 'error' }
  }
  // `request.guard::<users::User>()`
  const [, path = '', name = ''] = /((?:\w+::)*(\w+))(?:<[^<>]*>)?\W*$/.exec(types) ?? []
  const type = typeNamed(walk, path)
  const read = type && readerOf(tracer, type)
  // The reader of the type is followed with the request as its first argument, so its own ends
  // tell whether the extraction fails.
  if (read) return resultOf(walk, read, [{ is: 'request' }], undefined)
  return ofRequest.test(name) ? { of: { is: 'request' } } : unsure
}

function method(walk: Walk, names: Names, to: Syntax, types: string, args: readonly Syntax[]): Thing {
  const name = to.get('field')?.text ?? ''
  const of = to.get('value')!
  // The receiver is evaluated first, so a chain such as `a.b().c()` is worked out from its
  // innermost call outwards.
  const thing = evaluate(walk, names, of)
  const wrapped = ofWrapped(walk, names, name, thing, args, (node) => evaluate(walk, names, node))
  if (wrapped) return wrapped
  if (handsOn.test(name) && ofNext.test(of.text)) {
    names.set(handedOn, yes)
    return unsure
  }
  // `request.headers().ok_or(Error::Broken)?`
  if (thing.is === 'request' && /^(?:ok_or\w*|unwrap|expect)$/.test(name)) return thing
  if (thing.is === 'request' && /^(?:extract\w*|guard)$/.test(name)) return readAs(walk, types)
  if (thing.is === 'request')
    return askedOf(walk, names, name, of, types, args, () => evaluate(walk, names, args[0]))
  if (thing.is === 'session') {
    walk.clues.asking.add(walk.code)
    walk.clues.asksSession = true
    // `session.get::<Uuid>("user")` may also fail to read it.
    if (/^(?:get|user|id|get_value|remove)$/.test(name)) return types ? { of: nothing } : nothing
    return unsure
  }
  const isAny = name === 'any' && args[0]?.type === 'closure_expression'
  const all = isAny || name === 'contains' ? textsIn(walk, names, of) : undefined
  if (isAny && all) return anyOf(walk, names, args[0]!, all)
  const given = args.map((arg) => evaluate(walk, names, arg))
  const compared = textsCompared(name, thing, given[0], all)
  if (compared) return compared
  // `self.open.is_match(request.path())`
  const { address } = walk.clues
  // This comes after textsCompared, so a comparison that could be worked out doesn't mark the
  // route as unread.
  if (address !== undefined && [thing, ...given].some(({ text }) => text === address))
    walk.clues.isRouteUnread = true
  // The receiver goes along as `self`, so the method sees the fields that are known of it. Its own
  // `clone` or `as_str` is thus followed before the names below are taken to give back the same
  // value.
  const found = thing.type && oneOf(walk.tracer.member(thing.type, name, walk.code.scope.module))
  if (found?.is === 'function' && found.code.name === name) return resultOf(walk, found, given, thing)
  if (/^(?:clone|into_inner|into_response|as_ref|as_str|to_string|to_owned|borrow)$/.test(name)) return thing
  // `workers.dispatch(request, next)` may refuse the request itself.
  if (given.some(({ is }) => is === 'request') && args.some(({ text }) => text === 'next'))
    walk.clues.isShown = true
  return refuses.test(name) ? errorOf(walk, name) : unsure
}

/** `FREE.iter()`, `["/login", "/health"]`: a list of which all texts are known */
function textsIn(walk: Walk, names: Names, node: Syntax | undefined): readonly string[] | undefined {
  const to = node?.type === 'call_expression' ? node.get('function') : undefined
  if (/^(?:iter|into_iter)$/.test(to?.get('field')?.text ?? '')) return textsIn(walk, names, to!.get('value'))
  if (node?.type === 'reference_expression') return textsIn(walk, names, node.get('value'))
  if (!node || to) return undefined
  const isNamed = /^(?:\w+::)*[A-Z][A-Z0-9_]+$/.test(node.text)
  const all = isNamed
    ? itemsOf(valueAt(walk, node.text.split('::'))).map(plainTextOf)
    : (evaluate(walk, names, node).items ?? []).map(({ text }) => text)
  // One unknown text makes the whole list unknown, since a search in it could miss a match. An
  // empty list is treated alike, because a value that couldn't be read also ends up with no items.
  return all.length > 0 && all.every((one) => one !== undefined) ? all : undefined
}

/** `FREE.iter().any(|free| request.path().starts_with(free))` */
function anyOf(walk: Walk, names: Names, test: Syntax, all: readonly string[]): Thing {
  const pattern = test.get('parameters')?.children[0]
  const found = all.map((text) => {
    const own: Names = new Map(names)
    fits(own, pattern, { text })
    return evaluate(walk, own, test.get('body')).is
  })
  // One hit is enough, even if other texts gave no answer; a `no` needs every test to be false.
  // For `/health` in `["/login", "/health"]` the tests give false and true, so yes.
  return found.includes('true') ? yes : found.every((is) => is === 'false') ? no : unsure
}

/** `request.path().starts_with("/public/")`, `FREE.contains(&request.path())` */
function textsCompared(
  name: string,
  { text }: Thing,
  other: Thing | undefined,
  all: readonly string[] | undefined,
): Thing | undefined {
  // Undefined lets `method` try its other ways, where `no` would count as an answer.
  if (other?.text === undefined) return undefined
  if (text !== undefined && name === 'starts_with') return text.startsWith(other.text) ? yes : no
  if (text !== undefined && name === 'ends_with') return text.endsWith(other.text) ? yes : no
  // This is about membership in a list. Whether one text contains another is left open.
  return name === 'contains' && all ? (all.includes(other.text) ? yes : no) : undefined
}

/** What a function returns, as far as all its returns agree. */
function resultOf(
  { tracer, clues, depth }: Walk,
  code: Located<'function'>,
  given: readonly Thing[],
  self: Thing | undefined,
): Thing {
  // The ends of the called function become one value here and don't end the caller; that takes a
  // `?` or `return` there.
  const ends = endsOf(tracer, code, given, self, clues, depth + 1)
  const things = ends.filter(({ isOther }) => !isOther).map(({ thing }) => thing)
  // If one end is a refusal and another an `Ok`, agreed gives a thing with the field `?`, and a
  // `?` in the caller then records a possible refusal and goes on.
  const result = things.length > 0 ? agreed(things) : unsure
  const { returns } = code.code
  const name = returns?.is === 'named' ? returns.name : ''
  const type =
    name === 'Self' || name === code.code.receiver?.type
      ? tracer.meanings.find(code.scope.module, code.code.receiver?.type ?? '')
      : tracer.meanings.find(code.scope.module, name)
  // The declared type helps where the value is otherwise open, so that methods called on it can be
  // found. It goes into a new object, as `unsure` is shared and must stay empty.
  return result.is || result.of || !type || type.is !== 'type' ? result : { ...result, type }
}

/** `format!("__Host-{name}")` */
function formatted(names: Names, inside: string): string | undefined {
  const [, said] = /^\s*"([^"]*)"\s*$/.exec(inside) ?? []
  // Splitting `__Host-{name}` gives `__Host-`, `name` and an empty rest; odd places are names.
  // With `session` for `name` the text is `__Host-session`, and one unknown name makes the whole
  // unknown.
  const parts = said?.split(/\{(\w+)\}/).map((one, at) => (at % 2 ? names.get(one)?.text : one))
  return parts?.every((one) => one !== undefined) ? parts.join('') : undefined
}

/** `bail!(Unauthorized)`, `try_outcome!(User::from_request(request).await)` */
function ofMacro(walk: Walk, names: Names, node: Syntax): Thing {
  const name = node.get('macro')?.text.split('::').at(-1) ?? ''
  const inside = node.first('token_tree')?.text.slice(1, -1) ?? ''
  if (name === 'format') return { text: formatted(names, inside) }
  if (name === 'vec') return evaluate(walk, names, expressionIn(`[${inside}]`))
  if (/^try/.test(name)) return tried(walk, names, evaluate(walk, names, expressionIn(inside)))
  const written = walk.tracer.program.macro(name, walk.code.scope.module.path)?.source ?? ''
  // The source may hold more than this macro, so the text is cut from its `macro_rules!` to the
  // first closing brace at the start of a line. A `return` in another macro must not count.
  const own = written
    .slice(Math.max(0, written.search(new RegExp(`\\bmacro_rules!\\s*${name}\\b`))))
    .split('\n}')[0]!
  if (/^(?:panic|unreachable|todo|unimplemented)$/.test(name)) {
    // A panic is no answer to who sends the request, so the end is marked isOther. The throw keeps
    // the statements after it from being followed.
    walk.ends.push({ thing: { is: 'error' }, isOther: true, isPassed: false })
    throw left
  }
  const isLeaving = name === 'bail' || (written && /\breturn\b/.test(own))
  // `render!(errors::not_authorized(…))` is a page for those who may not.
  if (!isLeaving) return refusesByName.test(inside.replace(/"[^"]*"/g, '')) ? errorOf(walk, '401') : unsure
  // The words of the call and of the macro are judged together, so a status written in either can
  // tell a refusal.
  return leave(walk, names, errorOf(walk, inside + own))
}

/**
 * The text is wrapped in a function to be parsed as code, and its first statement is taken. Empty
 * text gives undefined, which evaluate answers with unsure.
 */
const expressionIn = (text: string): Syntax | undefined =>
  parse('rust', `fn a() { ${text} }`).first('function_item')?.get('body')?.children[0]
