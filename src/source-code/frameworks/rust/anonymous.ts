/*
 * Follows a Rust function's syntax tree with a request that shows nothing of its sender, and tells
 * whether that request is refused, passed on or answered. `anonymousIn` starts `endsOf`, which
 * binds the parameters and evaluates the body, and calls to functions of the program come back to
 * `endsOf` one level deeper. Wherever a function can be left, an `End` is recorded, and throwing
 * `left` stops that branch. Branches run on copies of the names and are merged where they agree;
 * what can't be told is `unsure`. A single `Clues` object is shared by all nested calls and
 * gathers what they read, as well as the number of steps.
 */
import type { Expression, FunctionCode, Type, TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { itemsOf, type Located, type Module, oneOf, plainTextOf, type Value } from '../../program/values'
import { isForOthers, isHarmless } from '../../sign-in/names'
import { parse, type Syntax } from '../../syntax'
import { type Read, refuses, textOfCode } from './words'

// What becomes of an anonymous request in a function of Rust. Its syntax says when a function is left, and what with:
// `?`, `let Some(user) = … else { … }`, `ok_or`. A function is followed with a request that shows nothing of who sends it.

/** What is known of a value in an anonymous request. */
export interface Thing {
  /**
   * `none` is Rust's `None`, `refusal` an error about who sends the request, `error` any other,
   * and `there` a value that the program builds. `Some(x)` and `Ok(x)` have no `is` but an `of`.
   * With no property set, nothing is known.
   */
  is?: 'none' | 'error' | 'refusal' | 'request' | 'session' | 'true' | 'false' | 'there'
  /** What `Some` and `Ok` hold. */
  of?: Thing
  /**
   * By name, or by position (`0`, `1`) for a tuple struct. The key `?` is no field: it marks a
   * value that may be a refusal.
   */
  fields?: Map<string, Thing>
  /** The parts of a tuple. */
  items?: readonly Thing[]
  /**
   * Lets a method call on the thing be followed into the program's own code.
   */
  type?: Located<'type'>
  /** The text of a literal or a constant: `"x-token"` */
  text?: string
}

/**
 * One way out of a function: a `return`, a `?`, a panic or the value at the end of the body.
 */
interface End {
  thing: Thing
  /** An error that is about something else, such as a database that is down. */
  isOther?: true
  /** The request had been passed to the next handler by then. */
  isPassed: boolean
}

/**
 * The state of one call of one function. Nested calls get a walk of their own, with new `ends` but
 * the same `clues`.
 */
interface Walk {
  tracer: Tracing
  code: Located<'function'>
  /**
   * What `Self` means in this function's body.
   */
  self: Located<'type'> | undefined
  /** The ends that were found so far. */
  ends: End[]
  clues: Clues
  depth: number
}

/** What a function, and all that it calls, has to do with who sends a request. */
export interface Clues {
  reads: Read[]
  /** The functions that look for it. */
  asking: Set<Located<'function'>>
  /** They look at what middleware has found out, or at the session of a visitor. */
  asksSession?: true
  /**
   * Set when a user-like type is looked up in the extensions and no followed layer has put one
   * there.
   */
  heedsEarlier?: true
  /** Code that can't be read got the request. */
  isShown?: true
  /** Fields in which middleware or a type has left nothing: `principal.session`. */
  lacking: Set<string>
  /** Some way says 401, whatever for. */
  saysUnauthorized?: true
  /** The address that is asked for. */
  address?: string | undefined
  /** They read the address, so the outcome holds for this one only. */
  isOfAddress?: true
  /** What they ask of the address can't be told. */
  isRouteUnread?: true
  /**
   * Counts evaluated nodes over the whole tree of calls, not for one function.
   */
  steps: number
}

/**
 * `passes` and `keeps` can both be false, namely when some ways hand the request on and others
 * don't.
 */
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
 * Shared as one object, which `agreed` can compare by identity.
 */
const unsure: Thing = {}
const nothing: Thing = { is: 'none' }
/**
 * The first function has depth 0, so functions down to depth 7 are read and a call at depth 8 is
 * `unsure`. Recursive Rust functions would not come to an end without it.
 */
const deepest = 7
/**
 * Bounds the work where branches and calls multiply. Past it, each further node evaluates to
 * `unsure`.
 */
const mostSteps = 20_000

/** The name that tells whether the request was passed to the next handler. */
const handedOn = '!'

/** A function is left here. */
const left = Symbol('left')

/**
 * The variables in scope, together with the entry under `!`. That is no Rust identifier, so it
 * can't clash with a variable.
 */
type Names = Map<string, Thing>

/** The error that this source text describes. */
function errorOf({ clues }: Walk, words: string): Thing {
  // Words that `refuses` doesn't recognise still describe an error, just not one about the sender.
  // The flag for 401 is thus set for refusals alone.
  if (!refuses.test(words)) return { is: 'error' }
  if (/401|unauthor|unauthen/i.test(words)) clues.saysUnauthorized = true
  return { is: 'refusal' }
}

/** `Ok(HttpResponse::Unauthorized().finish())` is one, too. */
const isError = ({ is, of }: Thing): boolean =>
  is === 'error' || is === 'refusal' || (of !== undefined && isError(of))
const isRefusal = ({ is, of }: Thing): boolean => is === 'refusal' || (of !== undefined && isRefusal(of))

/**
 * `given` holds what is known of the parameters, by position. With an `address`, calls of `path`
 * on the request give that text, so the outcome then holds for this address.
 */
export function anonymousIn(
  tracer: Tracing,
  code: Located<'function'>,
  given: readonly Thing[] = [],
  address?: string,
): Outcome {
  const clues: Clues = { reads: [], asking: new Set(), lacking: new Set(), steps: 0, address }
  const ends = endsOf(tracer, code, given, undefined, clues, 0)
  // Errors about something else, such as a failing database, say nothing of how the sender is
  // treated, so they don't count in the verdicts drawn from `told`.
  const told = ends.filter(({ isOther }) => !isOther)
  const errors = told.filter(({ thing }) => isError(thing))
  const fine = ends.filter(({ thing }) => !isError(thing))
  // The clues are copied after the walk, once flags and counters have their final values. A
  // function that refuses on one branch and runs the next handler on another gives `fails` false,
  // `mayRefuse` true, and both `passes` and `keeps` false.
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

/** Each function is read once, as its own file or a macro has it. */
const bodies = once((): Map<FunctionCode, Syntax | undefined> => new Map())

function bodyOf(tracer: Tracing, code: Located<'function'>): Syntax | undefined {
  const known = bodies(tracer)
  // Tests for the key rather than the value, so a function whose source gave no syntax is
  // remembered as `undefined` and not parsed again.
  if (!known.has(code.code)) {
    // What a macro writes has names of its own: `$role`.
    const text = textOfCode(tracer, code).replace(/\$(?=\w)/g, '_')
    // Cuts off what stands before `fn`, such as attributes. If the name isn't found, the search
    // gives -1 and the text is used from its start.
    const start = text.search(new RegExp(`\\bfn ${code.code.name}\\b`))
    known.set(code.code, parse('rust', text.slice(Math.max(0, start))).first('function_item'))
  }
  return known.get(code.code)?.get('body')
}

/**
 * Allows a reference, a lifetime, `mut` and a module path in front, so `&'a mut http::Request`
 * fits. The word boundary at the end keeps out longer names such as `RequestId`.
 */
const ofRequest =
  /^(?:&\s*(?:'\w+\s+)?(?:mut\s+)?)?(?:\w+::)*(?:Request|Parts|RequestParts|RequestHead|HttpRequest|ServiceRequest|HeaderMap|\w*CookieJar|Cookies|Extensions)\b/
const ofSession = /\bSession\b|\bIdentity\b/

/**
 * Tells by the written names of the parameter types, without looking those types up.
 */
export const takesRequest = ({ code }: Located<'function'>): boolean =>
  code.parameters.some(({ type }) => type?.is === 'named' && ofRequest.test(type.name))

/** What a parameter is, as far as its type says it. */
function instanceOf(tracer: Tracing, type: Type | undefined, module: Module): Thing {
  // The order matters: a request type is known by its name, then a type of the program is
  // preferred, and the session pattern comes last. A `Session` that the program defines is thus
  // followed through its own methods.
  const name = type?.is === 'named' ? type.name : ''
  if (ofRequest.test(name)) return { is: 'request' }
  const found = type?.is === 'named' ? tracer.meanings.find(module, name) : undefined
  if (found?.is === 'type') return { type: found }
  return ofSession.test(name) ? { is: 'session' } : unsure
}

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
  // Found through the receiver of the `impl` block, so that `Self` can be resolved in the body.
  const owner = code.code.receiver ? tracer.meanings.find(module, code.code.receiver.type) : undefined
  const walk: Walk = {
    tracer,
    code,
    self: owner?.is === 'type' ? owner : undefined,
    ends: [],
    clues,
    depth,
  }
  // Without a body, or too deep, one vague end stands for the call. It counts as not passed on.
  if (!body || depth > deepest) return [{ thing: unsure, isPassed: false }]
  // At the start the request has not been handed on; `method` changes this entry when it meets
  // `next.run(request)`.
  const names: Names = new Map([[handedOn, no]])
  if (self) names.set('self', self)
  for (const [index, { name, type }] of code.code.parameters.entries()) {
    // What the caller knows goes before the parameter's type, but a thing without `is`, `of`,
    // `fields` or `text` counts as no knowledge. The type then decides, first as a token that
    // middleware asks for and then by its name.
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
    // The value of the body's last expression is an end like those of `return`.
    walk.ends.push({ thing: value, isPassed: names.get(handedOn) === yes })
  } catch (error) {
    // `left` means that no way reaches the end of the body, and the ways out were recorded before
    // the throw. Real errors go on to the caller.
    if (error !== left) throw error
  }
  return walk.ends
}

/** What a layer takes of a request: `Option<TypedHeader<Authorization<Bearer>>>`, or `Query<Params>` with a token. */
function tokenIn({ tracer, code, clues }: Walk, type: Type | undefined): Thing | undefined {
  // Middleware is recognised by a parameter of type `Next`. In other functions the parameter's
  // type is left to `instanceOf`.
  const isLayer = code.code.parameters.some(
    (one) => one.type?.is === 'named' && /(?:^|::)Next$/.test(one.type.name),
  )
  if (!isLayer || !type) return undefined
  // The type is searched as JSON, which finds `Authorization` at any depth, as in
  // `Option<TypedHeader<Authorization<Bearer>>>`.
  if (/"(?:\w+::)*Authorization"/.test(JSON.stringify(type))) {
    clues.asking.add(code)
    clues.reads.push({ place: 'header', name: 'Authorization' })
    // An anonymous request has no such header, so the parameter is taken to be `None`.
    return nothing
  }
  if (type.is !== 'named' || !/(?:^|::|\.)Query$/.test(type.name) || !type.of[0]) return undefined
  const meaning = tracer.meanings.of({ type: type.of[0], module: code.scope.module })
  const fields = meaning.is === 'defined' ? meaning.code.fields : []
  // Fits `token`, `access_token`, `auth_token`, `api_key` and `apikey`.
  const token = fields.find(({ name }) => /^(?:(?:access|auth)_)?token$|^api_?key$/.test(name))
  if (!token) return undefined
  clues.asking.add(code)
  clues.reads.push({ place: 'query', name: token.name })
  // Just the token is known to be absent; other fields of the query stay unknown.
  return { fields: new Map([[token.name, nothing]]) }
}

/**
 * Records the end first and throws afterwards. Whether the request was passed on is read from the
 * names of the branch that leaves, so callers must hand in the current copy.
 */
function leave(walk: Walk, names: Names, thing: Thing): never {
  walk.ends.push({ thing, isPassed: names.get(handedOn) === yes })
  throw left
}

function block(walk: Walk, names: Names, node: Syntax): Thing {
  // Variables declared inside stay in this copy and are gone when the block ends.
  const own: Names = new Map(names)
  let last: Thing = unsure
  try {
    for (const one of node.children) {
      if (/comment$|^attribute_item$/.test(one.type)) continue
      const isValue = !one.text.endsWith(';')
      // A statement is unwrapped to its expression. The last child gives the block's value, unless
      // it ends with a semicolon.
      last = evaluate(walk, own, one.type === 'expression_statement' ? one.children[0] : one)
      if (!isValue) last = unsure
    }
    return last
  } finally {
    // Copies changes back for the names that the surrounding scope has, so an assignment or the
    // mark under `!` outlives the block. It runs as well when the block is left by a throw.
    for (const name of names.keys()) if (own.get(name) !== names.get(name)) names.set(name, own.get(name)!)
  }
}

/** Follows all branches; what they return and assign is known only where they agree. */
function oneWayOf(_walk: Walk, names: Names, ways: readonly ((names: Names) => Thing)[]): Thing {
  // Holds the values of the ways that come to their end. A way that throws `left` adds nothing
  // here, as its end is already in `walk.ends`.
  const results: Thing[] = []
  const after: Names[] = []
  for (const way of ways) {
    // Each way starts from the same state, so that one branch's assignments don't show in another.
    const own: Names = new Map(names)
    try {
      results.push(way(own))
      after.push(own)
    } catch (error) {
      if (error !== left) throw error
    }
  }
  // If no way goes on, the code after the branches can't be reached, so the throw is passed
  // upwards.
  if (results.length === 0) throw left
  // If the request was handed on in one branch but not in another, the mark under `!` becomes
  // `unsure`, which an end counts as not passed.
  for (const name of names.keys()) names.set(name, agreed(after.map((one) => one.get(name)!)))
  return agreed(results)
}

function agreed(things: readonly Thing[]): Thing {
  const [first = unsure] = things
  // Two `None` agree, and so do two refusals. `true` with `false` does not and gives `unsure`.
  // Wrapped things agree here when they are the same object, since what they hold could differ. An
  // empty list gives `unsure`.
  if (things.every((one) => one === first || (one.is && one.is === first.is && !one.of && !first.of)))
    return first
  // Of several texts, such as names of a cookie, the first stands for all.
  if (things.every(({ text }) => text !== undefined)) return first
  // A refusal among the branches must not vanish in the merge, so it lives on as `mayBeRefused`,
  // from which `tried` and `anonymousIn` can still tell it.
  return things.some(({ is, fields }) => is === 'refusal' || fields?.has('?')) ? mayBeRefused : unsure
}

/** A refusal on one way, and something else on another. */
const mayBeRefused: Thing = { fields: new Map([['?', nothing]]) }

/** Whether a pattern fits a thing; names what it holds. */
function fits(walk: Walk, names: Names, pattern: Syntax | undefined, thing: Thing): boolean | undefined {
  // The answer has three values: `true` and `false` are certain, and `undefined` means that both
  // outcomes must be followed.
  if (!pattern) return undefined
  switch (pattern.type) {
    case 'match_pattern':
    case 'ref_pattern':
    case 'mut_pattern':
    case 'reference_pattern':
      // These patterns wrap another one; `mut` is skipped to reach it.
      return fits(
        walk,
        names,
        pattern.children.findLast((one) => one.type !== 'mutable_specifier'),
        thing,
      )
    case 'or_pattern': {
      // All alternatives are tried, which also binds the names in them. One that fits is enough,
      // while `false` needs all of them to fail.
      const all = pattern.children.map((one) => fits(walk, names, one, thing))
      return all.includes(true) ? true : all.every((one) => one === false) ? false : undefined
    }
    case 'tuple_struct_pattern': {
      // Judged by the last part of the path, so `Outcome::Success(user)` is treated like
      // `Ok(user)`.
      const name = pattern.get('type')?.text.split('::').at(-1) ?? ''
      const [inner] = pattern.children.filter((one) => one.field !== 'type')
      const isGood = /^(?:Some|Ok|Success)$/.test(name)
      if (!isGood && !/^(?:Err|Error|Failure|Forward)$/.test(name)) {
        // For a variant of another type, the names inside are bound without knowledge, and whether
        // it fits stays open.
        fits(walk, names, inner, unsure)
        return undefined
      }
      const isBad = thing.is === 'none' || isError(thing)
      if (isGood) {
        // The inner pattern is visited even if the outer one fails, so that its names are bound in
        // any case.
        const fitsInner = fits(walk, names, inner, thing.of ?? unsure)
        return isBad ? false : thing.of ? fitsInner : undefined
      }
      // `Err(error)` binds the error itself. A later `return Err(error)` thus remains a refusal if
      // it was one.
      fits(walk, names, inner, isError(thing) || thing.fields?.has('?') ? thing : unsure)
      return isError(thing) ? true : thing.of ? false : undefined
    }
    case 'identifier':
    case '_':
      // The syntax has `None` as a plain identifier. It must be tested before names are bound, or
      // it would become a variable that fits everything.
      if (pattern.text === 'None')
        return thing.is === 'none' ? true : thing.of || isError(thing) ? false : undefined
      names.set(pattern.text, thing)
      return true
    case 'boolean_literal':
      return thing.is === 'true' || thing.is === 'false' ? thing.is === pattern.text : undefined
    case 'tuple_pattern':
    case 'struct_pattern': {
      // `match (request.cookie("key"), headers.get("key")) { (None, None) => … }`
      if (thing.items && pattern.type === 'tuple_pattern') {
        // Compared part by part: one part that fails decides against the tuple, and otherwise one
        // unclear part leaves it open.
        const all = pattern.children.map((one, at) => fits(walk, names, one, thing.items?.[at] ?? unsure))
        return all.includes(false) ? false : all.includes(undefined) ? undefined : true
      }
      // `let (request, payload) = service_request.parts_mut();`
      const part = pattern.type === 'tuple_pattern' && thing.is === 'request' ? thing : unsure
      // Both names in `let (request, payload) = …` are taken as the request when the tuple comes
      // from it, since either may be asked for headers later on.
      for (const one of pattern.children) if (one.type === 'identifier') names.set(one.text, part)
      return true
    }
    default:
      return pattern.text === '_' ? true : undefined
  }
}

const no = { is: 'false' } as const
/**
 * Ends compare the mark under `!` with this very object. A fresh `{ is: 'true' }` in its place
 * would not count as passed on.
 */
const yes = { is: 'true' } as const

function holds(walk: Walk, names: Names, test: Syntax | undefined): boolean | undefined {
  if (!test) return undefined
  // `if let Some(user) = …` binds `user` in the names given here, so callers pass the copy that
  // the branch will use.
  if (test.type === 'let_condition')
    return fits(walk, names, test.get('pattern'), evaluate(walk, names, test.get('value')))
  if (test.type === 'let_chain') {
    // Conditions of a chain are evaluated in order, each seeing names bound by those before it.
    const all = test.children.map((one) => holds(walk, names, one))
    return all.includes(false) ? false : all.includes(undefined) ? undefined : true
  }
  const { is } = evaluate(walk, names, test)
  return is === 'true' ? true : is === 'false' ? false : undefined
}

function choose(
  walk: Walk,
  names: Names,
  test: (names: Names) => boolean | undefined,
  then: (names: Names) => Thing,
  otherwise: (names: Names) => Thing,
): Thing {
  // What the test binds belongs to the first branch alone: `otherwise` gets the names without it.
  const own: Names = new Map(names)
  const isMeant = test(own)
  const meant = (after: Names) => {
    const value = then(own)
    // Assignments to outer variables are carried over, while names that the pattern bound are
    // dropped.
    for (const name of after.keys()) after.set(name, own.get(name)!)
    return value
  }
  if (isMeant === true) return meant(names)
  if (isMeant === false) return otherwise(names)
  // An undecided test means following both branches and merging them.
  return oneWayOf(walk, names, [meant, otherwise])
}

function evaluate(walk: Walk, names: Names, node: Syntax | undefined): Thing {
  // An absent node is `unsure` too, so callers may pass optional parts of the syntax without a
  // check, such as an `else` that isn't there.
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
      // A local variable goes before a constant of the same name. An unknown name written in
      // capitals is looked up for its text.
      const text = names.has(node.text) ? undefined : keyOf(walk, names, node)
      return node.text === 'None' ? nothing : text ? { text } : (names.get(node.text) ?? unsure)
    }
    case 'boolean_literal':
      return node.text === 'true' ? yes : no
    case 'unary_expression': {
      const value = evaluate(walk, names, node.children[0])
      // Other unary operators, such as the dereferencing `*`, leave the thing as it is.
      if (!node.text.startsWith('!')) return value
      // The negation of something absent counts as true, as does that of `false`.
      return value.is === 'true' ? no : value.is === 'false' || value.is === 'none' ? yes : unsure
    }
    case 'string_literal':
      return { text: node.text.replace(/^b?"|"$/g, '') }
    case 'binary_expression':
      return compared(walk, names, node)
    case 'let_declaration': {
      // A written type helps where the value tells nothing, as in `let jar: CookieJar = …`.
      const value = asTyped(of('value'), node.get('type')?.text ?? '')
      const alternative = node.get('alternative')
      const isFitting = fits(walk, names, node.get('pattern'), value)
      // Without an `else`, or when the pattern surely fits, the code goes on with the names that
      // `fits` has just bound.
      if (!alternative || isFitting === true) return unsure
      const leaving = (own: Names) => block(walk, own, alternative.first('block') ?? alternative)
      if (isFitting === false) return leaving(names)
      // Rust demands that such an `else` block leaves. Following it therefore records an end and
      // throws, and the other way carries on alone.
      return oneWayOf(walk, names, [leaving, () => unsure])
    }
    case 'assignment_expression': {
      const value = of('right')
      const name = node.get('left')
      // Assignments to plain variables are tracked; a target such as `self.user` is not.
      if (name?.type === 'identifier') names.set(name.text, value)
      return unsure
    }
    case 'return_expression':
      return leave(walk, names, evaluate(walk, names, node.children[0]))
    case 'try_expression':
      return tried(walk, names, evaluate(walk, names, node.children[0]))
    case 'if_expression':
      return choose(
        walk,
        names,
        (own) => holds(walk, own, node.get('condition')),
        (own) => evaluate(walk, own, node.get('consequence')),
        (own) => evaluate(walk, own, node.get('alternative')?.children[0]),
      )
    case 'match_expression':
      return matched(walk, names, of('value'), node.get('body')?.children ?? [])
    case 'for_expression': {
      const all = textsIn(walk, names, node.get('value'))
      // If the items aren't known as texts, the body may run or not, so both are followed.
      if (!all) return oneWayOf(walk, names, [(own) => evaluate(walk, own, node.get('body')), () => unsure])
      // With known texts the body is followed once for each, in order. This lets a loop over
      // public paths return early for the matching address.
      for (const text of all)
        choose(
          walk,
          names,
          (own) => fits(walk, own, node.get('pattern'), { text }),
          (own) => evaluate(walk, own, node.get('body')),
          () => unsure,
        )
      return unsure
    }
    case 'while_expression':
    case 'loop_expression':
      // One pass through the body stands for any number of them, merged with the case that it
      // isn't run.
      return oneWayOf(walk, names, [(own) => evaluate(walk, own, node.get('body')), () => unsure])
    case 'struct_expression':
      return structOf(walk, names, node)
    case 'field_expression': {
      const { fields, is } = of('value')
      const name = node.get('field')?.text ?? ''
      // `lacking` remembers which field was asked for and found to be empty.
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
      // May have no text at all: `keyOf` gives one for constants and leaves the rest undefined.
      return { text: keyOf(walk, names, node) }
    case 'array_expression':
      return { items: node.children.map((one) => evaluate(walk, names, one)) }
    case 'macro_invocation':
      return ofMacro(walk, names, node)
    // Not run where they stand. The bodies of some closures are followed later, by the methods
    // that take them, such as `unwrap_or_else` or `any`.
    case 'closure_expression':
    case 'function_item':
    case 'use_declaration':
      return unsure
    default:
      // The children are still visited, so that a header read or a `return` inside unfamiliar
      // syntax is noticed.
      for (const one of node.children) evaluate(walk, names, one)
      return unsure
  }
}

/** `let jar: CookieJar = parts.extract().await?` */
const asTyped = (thing: Thing, type: string): Thing =>
  !thing.is && !thing.of && !thing.fields && ofRequest.test(type) ? { is: 'request' } : thing

/** `find(user)?` leaves with what went wrong. */
function tried(walk: Walk, names: Names, thing: Thing): Thing {
  // `?` returns `None` only from a function that returns an `Option`.
  const { returns } = walk.code.code
  const isLeaving = thing.is === 'none' && returns?.is === 'named' && /Option$/.test(returns.name)
  // `fn user() -> Option<User>` is left by `?` on `None`, and on an error any function is left.
  if (isError(thing) || isLeaving) return leave(walk, names, thing)
  if (thing.of || thing.is === 'none') return thing.of ?? thing
  // For an unknown value both outcomes stand: an end is recorded and the walk goes on. If a
  // refusal is possible, that end counts as one. Otherwise it is an error about something else,
  // which the verdicts disregard.
  if (thing.fields?.has('?')) walk.ends.push({ thing: { is: 'refusal' }, isPassed: false })
  else walk.ends.push({ thing: { is: 'error' }, isOther: true, isPassed: false })
  return thing
}

function matched(walk: Walk, names: Names, thing: Thing, arms: readonly Syntax[]): Thing {
  const ways: ((own: Names) => Thing)[] = []
  for (const arm of arms) {
    if (arm.type !== 'match_arm') continue
    const pattern = arm.get('pattern')
    const test = pattern?.get('condition')
    // A scratch copy is used to find out whether the arm can match; its bindings are thrown away.
    const own: Names = new Map(names)
    const isOfKind = fits(walk, own, pattern?.children[0], thing)
    const isMeant = test && isOfKind !== false ? holds(walk, own, test) : true
    // An arm that can't match is not followed. For `None` the arm `Some(user)` falls out here, and
    // what it returns doesn't count.
    if (isOfKind === false || isMeant === false) continue
    const isFitting = isMeant && isOfKind
    ways.push((own) => {
      // Binds the pattern again, now in the names that the arm's value is evaluated with.
      fits(walk, own, pattern?.children[0], thing)
      return evaluate(walk, own, arm.get('value'))
    })
    // An arm that surely matches hides those below it, as in Rust.
    if (isFitting === true) break
  }
  // A single possible arm runs on the real names, with nothing to merge.
  return ways.length === 1 ? ways[0]!(names) : oneWayOf(walk, names, ways)
}

function structOf(walk: Walk, names: Names, node: Syntax): Thing {
  const fields = new Map<string, Thing>()
  for (const one of node.get('body')?.children ?? []) {
    const value = one.get('value')
    if (one.type === 'shorthand_field_initializer')
      fields.set(one.text, evaluate(walk, names, one.children[0]))
    else if (one.get('field')) fields.set(one.get('field')!.text, evaluate(walk, names, value))
  }
  // The type is added when the program defines it, so that methods called on the struct can be
  // followed.
  const type = typeNamed(walk, node.get('name')?.text ?? '')
  return { is: 'there', fields, ...(type && { type }) }
}

const typeNamed = ({ tracer, code, self }: Walk, name: string): Located<'type'> | undefined => {
  if (name === 'Self') return self
  // Generic arguments are cut off before the lookup: `Extract<Bearer>` is found as `Extract`.
  const found = tracer.meanings.find(code.scope.module, name.replace(/<.*$/s, ''))
  return found?.is === 'type' ? found : undefined
}

function compared(walk: Walk, names: Names, node: Syntax): Thing {
  const operator = node.get('operator')?.text
  const one = evaluate(walk, names, node.get('left'))
  if (operator === '&&' || operator === '||') {
    // The value that settles the result whatever the other side is: `false` for `&&`, `true` for
    // `||`.
    const enough = operator === '&&' ? 'false' : 'true'
    if (one.is === enough) return one
    // Runs on a copy, because the right side may be skipped when the program runs.
    const other = evaluate(walk, new Map(names), node.get('right'))
    if (other.is === enough) return other
    // With a known left side that doesn't settle it, the right side is the result: `true && x` is
    // `x`. If the left is unknown, so is the whole.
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

/**
 * Methods after which an absent value or an error stays what it was and a held value becomes
 * unknown. `ofWrapped` consults it last, so names with a rule of their own, such as `ok` or
 * `map_err`, don't get this far in that role.
 */
const keepsNothing =
  /^(?:finish|json|body|content_type|insert_header|append_header|map|and_then|filter|ok|cloned|copied|as_\w+|await|flatten|take|clone|to_\w+|into|into_\w+|map_err|and|transpose|inspect\w*|context|with_context|borrow|expose_secret)$/

/** The methods of `Option` and `Result`. */
function ofWrapped(
  walk: Walk,
  names: Names,
  name: string,
  thing: Thing,
  args: readonly Syntax[],
): Thing | undefined {
  const isBad = thing.is === 'none' || isError(thing)
  // Neither wrapped nor absent: `undefined` tells `method` to try its other readings.
  if (!isBad && !thing.of) return undefined
  const words = args.map(({ text }) => text).join()
  // For an absent value the argument's source text describes the error:
  // `ok_or(Error::Unauthorized)` is judged by those words.
  if (/^(?:ok_or|or_forward|or_error)/.test(name)) return isBad ? errorOf(walk, words) : thing
  // `is_some_and` on a held value depends on its closure, so it stays open; on an absent one it is
  // false.
  if (/^(?:is_some|is_ok)(?:_and)?$/.test(name)) return isBad ? no : name.endsWith('_and') ? unsure : yes
  if (/^(?:is_none|is_err)$/.test(name)) return isBad ? yes : no
  // Unwrapping something absent panics, which leaves the function with an error but not with a
  // refusal.
  if (/^(?:unwrap|expect)$/.test(name)) return isBad ? leave(walk, names, { is: 'error' }) : thing.of!
  if (/^unwrap_or_default$/.test(name)) return isBad ? unsure : thing.of!
  if (/^(?:unwrap_or|unwrap_or_else|or|or_else)$/.test(name)) {
    const [other] = args
    // `list(request).await.or_else(without_404)` makes another error of one.
    // `refresh(request).await.unwrap_or_else(error_to_response)` answers with it.
    const isNamed = /identifier$/.test(other?.type ?? '')
    if (isNamed && isError(thing) && (name === 'or_else' || /err/i.test(other!.text))) return thing
    const value = evaluate(walk, names, other?.type === 'closure_expression' ? other.get('body') : other)
    // The `unwrap` forms give what is held, whereas `or` and `or_else` give back the wrapped thing
    // itself.
    return isBad ? value : name.startsWith('unwrap') ? thing.of! : thing
  }
  // `ok()` turns an error into `None`, so a refusal is forgotten here as it is in Rust.
  if (/^(?:ok|succeeded)$/.test(name)) return isError(thing) ? nothing : thing
  if (/^(?:cloned|copied|clone|as_ref|await)$/.test(name)) return thing
  // `uri.map_or_else(|| request.uri().path(), |one| one.path())` are alike.
  const usual = name === 'map_or_else' ? evaluate(walk, names, args[0]?.get('body')) : undefined
  if (usual?.text !== undefined) return usual
  // An error that is mapped to words of refusal is judged anew; with other words it stays as it
  // was.
  if (name === 'map_err') return isError(thing) && refuses.test(words) ? errorOf(walk, words) : thing
  if (name === 'transpose')
    return thing.is === 'none' ? { of: nothing } : thing.of?.is === 'none' ? nothing : thing
  if (keepsNothing.test(name)) return isBad ? thing : { of: unsure }
  return undefined
}

/** `if !settings.auth_required`: such a setting is taken to be on. */
const asksIfSet = /^(?:(?:require|enable|use)[sd]?_?auth\w*|auth\w*_?(?:required|enabled))$/i

const readsHeader =
  /^(?:get|get_one|get_all|typed_get|contains_key|header|cookie|get_private|get_signed|remove)$/
/**
 * Steps from a request to its parts. Their result is still `request`, so
 * `request.headers().get(…)` arrives at `askedOf` with the right receiver.
 */
const givesParts =
  /^(?:headers(?:_mut)?|extensions(?:_mut)?|cookies|jar|request|parts?|head|parts_mut|uri|req_data|clone|inner|borrow|into_parts|as_ref|by_ref|deref)$/
const userType = /user|claims|auth|session|identity|principal|account|token|member/i

/** Extensions that layers add to every request. */
const extensions = once((): Map<TypeCode, Thing> => new Map())

/**
 * Gives something after a function that inserts the type has been followed with the same tracer,
 * so layers need to be followed before the code that relies on them.
 */
export const keptFor = (tracer: Tracing, type: Located<'type'> | undefined): Thing | undefined =>
  type && extensions(tracer).get(type.code)

/** `headers.get(AUTHORIZATION)`, `jar.get("session")`, `extensions().get::<User>()`: none of that is there. */
function askedOf(
  walk: Walk,
  names: Names,
  name: string,
  of: Syntax,
  types: string,
  args: readonly Syntax[],
): Thing {
  const { clues, code } = walk
  if (name === 'path' && clues.address !== undefined) {
    // From here on the outcome depends on the address. Without a given address, `path` tells
    // nothing.
    clues.isOfAddress = true
    return { text: clues.address }
  }
  if (/^(?:get_session|session)$/.test(name)) return { is: 'session' }
  if (/^(?:extract\w*|guard)$/.test(name)) return readAs(walk, types)
  if (givesParts.test(name)) return { is: 'request' }
  const isExtension = /extensions/.test(of.text)
  if (isExtension && name === 'insert') {
    const thing = evaluate(walk, names, args[0])
    // Remembered by type, as extensions are in Rust. A value whose type isn't known can't be found
    // again and is dropped.
    if (thing.type) extensions(walk.tracer).set(thing.type.code, thing)
    return unsure
  }
  if (isExtension && name === 'get') {
    // Takes the last name in the type arguments: `::<auth::User>` looks for `User`.
    const kept = keptFor(walk.tracer, typeNamed(walk, /(\w+)\W*$/.exec(types)?.[1] ?? ''))
    if (kept) return { of: kept }
    if (/session(?!.*user)/i.test(types)) return { of: { is: 'session' } }
    if (/\bOriginalUri\b/.test(types)) return { of: { is: 'request' } }
    // Other types in the extensions say nothing of the sender, so whether they are there stays
    // open.
    if (!userType.test(types)) return unsure
    clues.heedsEarlier = true
    clues.asking.add(code)
    // No followed layer left a user there, so an anonymous request finds `None`.
    return nothing
  }
  if (!readsHeader.test(name)) return unsure
  const key = args[0] && keyOf(walk, names, args[0])
  // The name as text if it can be resolved, otherwise the argument's source, and for
  // `typed_get::<…>()` the type.
  const said = key ?? args[0]?.text ?? types
  // `X-Save-Session: false` says what is to come of a sign-in.
  if (isForOthers.test(said) || /save/i.test(said) || ofOtherThing.test(said)) return unsure
  // The receiver's source text decides between cookie and header, for example
  // `jar.get("session")`.
  const isCookie = /cookie|\bjar\b/i.test(`${of.text}.${name}`)
  // A header must have a name that points to the sender. For a cookie any name that could be
  // resolved will do.
  if (!showsWho.test(said) && !(isCookie && key)) return unsure
  clues.asking.add(code)
  const place = isCookie ? 'cookie' : 'header'
  // Different spellings of the header become `Authorization`. An unresolved name is empty and
  // isn't recorded below, though the function still counts as asking.
  const read: Read = { place, name: /authori[sz]ation/i.test(said) ? 'Authorization' : (key ?? '') }
  if (read.name && !clues.reads.some((one) => one.name === read.name)) clues.reads.push(read)
  // `contains_key` gives a boolean; the other lookups give `None`.
  return name === 'contains_key' ? no : nothing
}
/** `X-Request-Id`, `x-project-id` */
const ofOtherThing = /(?:request|trace|correlation|project|tenant|org\w*|workspace)[-_]?id\b/i
/**
 * `user` counts as a word of its own but not when `agent` follows, so `x-user` fits and
 * `user-agent` doesn't.
 */
const showsWho =
  /authori[sz]ation|token|jwt|session|api[-_]?key|secret|\bauth\b|(?:^|[-_.:])(?:user|sid|key|id)\b(?!.*agent)/i

/** The text that a name stands for: `API_KEY_HEADER`, `"x-token"`. */
function keyOf(walk: Walk, names: Names, node: Syntax): string | undefined {
  const text = node.text.replace(/^&/, '')
  if (/^b?"/.test(text)) return text.replace(/^b?"|"$/g, '')
  // A local variable decides even if its text is unknown, in which case there is no key.
  if (names.has(text)) return names.get(text)!.text
  // Only names in capitals are taken for constants, following Rust's convention.
  return /^(?:\w+::)*[A-Z][A-Z0-9_]+$/.test(text) ? plainTextOf(valueAt(walk, text.split('::'))) : undefined
}

/** `auth::KEY`, `crate::auth::check` */
function valueAt({ tracer, code }: Walk, [first = '', ...rest]: readonly string[]): Value | undefined {
  const { module } = code.scope
  if (rest.length === 0) return tracer.names.find(module, first, 'value')
  const start: Expression = { is: 'name', name: first, isOwner: true }
  // The path is folded from the left: `a::b::KEY` becomes the member `KEY` of the member `b` of
  // `a`.
  return tracer.evaluate(
    rest.reduce<Expression>((of, name) => ({ is: 'member', of, name }), start),
    module.scope,
  )
}

/**
 * Responses that fail for reasons other than the sender. `Unauthorized` and `Forbidden` are not
 * among them and go on to the `refuses` test at the end of `called`.
 */
const answersError =
  /\bHttpResponse::(?:BadRequest|NotFound|MethodNotAllowed|NotAcceptable|PayloadTooLarge|Gone|Conflict|TooManyRequests|UnprocessableEntity|InternalServerError|NotImplemented|ServiceUnavailable)$/

/** `Redirect::to("/login")`, `HttpResponse::SeeOther().insert_header((LOCATION, "/login")).finish()` */
const leadsToSignIn =
  /^(?:\w+::)*(?:Redirect\b|HttpResponse::(?:SeeOther|Found)\b|(?:see_other|redirect\w*)\()[^;{}]*(?:log|sign)_?in/i

/** `next.run(request)`, `service.call(req)`: these pass it to the next handler. */
const handsOn = /^(?:run|call)$/
/**
 * Tested on the receiver's source text, since `run` and `call` are common names:
 * `self.service.call(req)` fits.
 */
const ofNext = /\b(?:next|service|srv|svc|inner)\b/

function called(walk: Walk, names: Names, node: Syntax): Thing {
  const whole = node.get('function')
  // `extract::<User>(…)` is wrapped in a node of its own; the function's name lies within.
  const to = whole?.type === 'generic_function' ? whole.get('function') : whole
  const types = (whole?.get('type_arguments') ?? to?.get('path')?.get('type_arguments'))?.text ?? ''
  const args = (node.get('arguments')?.children ?? []).filter(({ type }) => !/comment$/.test(type))
  const path = to?.text ?? ''
  const last = path.split('::').at(-1)!
  // A redirect to a page for signing in is a refusal in effect. It is tested first, on the whole
  // call, because the target stands in the arguments.
  if (leadsToSignIn.test(node.text)) return { is: 'refusal' }
  if (/^(?:\w+::)*(?:Some|Ok|Success)$/.test(path)) return { of: evaluate(walk, names, args[0]) }
  if (/^(?:\w+::)*(?:Err|Error|Failure|Forward)$/.test(path)) {
    const inner = evaluate(walk, names, args[0])
    // A refusal inside is kept as it is. Otherwise the source text of the whole call describes the
    // error.
    return inner.is === 'refusal' ? inner : errorOf(walk, node.text)
  }
  if (/^(?:\w+::)*(?:ready|ok|pin|Box::new|Arc::new)$/.test(path)) {
    const inner = evaluate(walk, names, args[0])
    // `ok(response)` makes a finished future of an `Ok`; `ready`, `pin` and `Box::new` don't
    // change what they are given.
    return last === 'ok' ? { of: inner } : inner
  }
  // Must come before the arguments are evaluated, because `method` looks at their syntax and
  // evaluates them itself.
  if (to?.type === 'field_expression') return method(walk, names, to, types, args)
  // Evaluated even when the function turns out to be unknown, so that what the arguments read is
  // noted.
  const given = args.map((arg) => evaluate(walk, names, arg))
  // `Authorization::<Bearer>::parse(request)`
  if (/\bAuthorization::<\s*(?:Bearer|Basic)/.test(path)) return readAs(walk, path)
  if (answersError.test(path)) return { is: 'error' }
  // `cookies_of(&parts.headers)`: a function of the program may read cookies.
  if (/cookies/i.test(last) && given.some(({ is }) => is === 'request')) return { is: 'request' }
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
  if (around) return { is: 'there', type: around, fields: new Map(given.map((one, at) => [String(at), one])) }
  // `InternalError::from_response(error, response)`
  if (last === 'from_response') return given.find(isRefusal) ?? unsure
  // `ServiceResponse::new(request, HttpResponse::Conflict().finish())`
  if (/\bServiceResponse::new$/.test(path)) return given[1] ?? unsure
  // Puts the type back together from the path: `Visitor::from_request` leaves `Visitor`.
  if (/^from_request/.test(last)) return readAs(walk, path.replace(/::from_request\w*$/, '') + types)
  // The request went to code that can't be followed, which might look at the sender, so the caller
  // is told through `isShown`.
  if (given.some(({ is }) => is === 'request') && !isHarmless(path)) walk.clues.isShown = true
  return refuses.test(path) ? errorOf(walk, path) : unsure
}

/** `TypedHeader::<Authorization<Bearer>>::from_request_parts(parts, state)`, `parts.extract::<CookieJar>()` */
function readAs(walk: Walk, types: string): Thing {
  const { tracer, clues, code } = walk
  // `<(Visitor, Query<Order>)>::from_request(request, payload)` fails if one of them does.
  const [, several] = /^<\s*\(([^()]*)\)\s*>$/.exec(types) ?? []
  if (several) {
    // Splits at the commas between the parts but not within angle brackets: `Map<A, B>` stays
    // whole.
    const all = several.split(/,(?![^<]*>)/).filter((one) => one.trim())
    const read = all.map((one) => readAs(walk, one.trim()))
    // The first part that fails decides, with its error or refusal.
    return read.find((one) => one.is === 'error' || isRefusal(one)) ?? unsure
  }
  if (/Authorization|Bearer|BasicAuth/.test(types)) {
    clues.asking.add(code)
    if (clues.reads.length === 0) clues.reads.push({ place: 'header', name: 'Authorization' })
    // The credentials are demanded here, not optional, so reading them fails for an anonymous
    // request.
    return { is: 'error' }
  }
  // `request.guard::<users::User>()`
  const [, path = '', name = ''] = /((?:\w+::)*(\w+))(?:<[^<>]*>)?\W*$/.exec(types) ?? []
  const type = typeNamed(walk, path)
  const read = type && readerOf(tracer, type)
  // A type of the program that reads itself from a request is followed through that very function,
  // with an unsigned request as its argument.
  if (read) return resultOf(walk, read, [{ is: 'request' }], undefined)
  return ofRequest.test(name) ? { of: { is: 'request' } } : unsure
}

/** How a type of the project reads itself from a request; the last one is for those who document the program. */
const reading = ['from_request_parts', 'from_request', 'from_request_input']

export function readerOf(tracer: Tracing, type: Located<'type'>): Located<'function'> | undefined {
  // The first name that the type has decides, in the order of the list.
  for (const name of reading) {
    const method = tracer.member(type, name, type.module)
    // The found function must bear the name that was asked for, or the lookup led to something
    // else.
    if (method.is === 'function' && method.code.name === name) return method
  }
  return undefined
}

/** `auth::check`, `Session::from_request`, `Self::find` */
function functionAt(walk: Walk, to: Syntax | undefined, path: string): Located<'function'> | undefined {
  // Type arguments are removed first, so that the parts are plain names.
  const parts = path.replace(/::<[^>]*>/g, '').split('::')
  const name = parts.at(-1)!
  // A path of one part must be a plain identifier; other syntax has no name to look up.
  if (parts.length === 1 && to?.type !== 'identifier') return undefined
  // `bearer_token::Extract::from_request_parts`
  const owner =
    parts.length > 1 && (typeNamed(walk, parts.at(-2)!) ?? typeNamed(walk, parts.slice(0, -1).join('::')))
  const found = oneOf(owner ? walk.tracer.member(owner, name, owner.module) : valueAt(walk, parts))
  // For a method of a type the name must agree as well. A function found by its path may have been
  // imported under another name.
  return found.is === 'function' && (!owner || found.code.name === name) ? found : undefined
}

function method(walk: Walk, names: Names, to: Syntax, types: string, args: readonly Syntax[]): Thing {
  const name = to.get('field')?.text ?? ''
  const of = to.get('value')!
  // The receiver comes first: in a chain this follows the earlier calls, and what they yield
  // selects the reading below.
  const thing = evaluate(walk, names, of)
  const wrapped = ofWrapped(walk, names, name, thing, args)
  if (wrapped) return wrapped
  if (handsOn.test(name) && ofNext.test(of.text)) {
    // From now on, ends are recorded as passed on. What the next handler answers isn't known.
    names.set(handedOn, yes)
    return unsure
  }
  // `request.headers().ok_or(Error::Broken)?`
  if (thing.is === 'request' && /^(?:ok_or\w*|unwrap|expect)$/.test(name)) return thing
  if (thing.is === 'request') return askedOf(walk, names, name, of, types, args)
  if (thing.is === 'session') {
    // Asking a session for its visitor counts as looking for the sender, even if no header or
    // cookie is named.
    walk.clues.asking.add(walk.code)
    walk.clues.asksSession = true
    // `session.get::<Uuid>("user")` may also fail to read it.
    if (/^(?:get|user|id|get_value|remove)$/.test(name)) return types ? { of: nothing } : nothing
    return unsure
  }
  const isAny = name === 'any' && args[0]?.type === 'closure_expression'
  // Only these two methods need the list's texts, so they are not gathered for others.
  const all = isAny || name === 'contains' ? textsIn(walk, names, of) : undefined
  if (isAny && all) return anyOf(walk, names, args[0]!, all)
  const given = args.map((arg) => evaluate(walk, names, arg))
  // Compared before the check below, so that an address that could be compared doesn't count as
  // unread.
  const compared = textsCompared(name, thing, given[0], all)
  if (compared) return compared
  // `self.open.is_match(request.path())`
  const { address } = walk.clues
  if (address !== undefined && [thing, ...given].some(({ text }) => text === address))
    walk.clues.isRouteUnread = true
  const found = thing.type && oneOf(walk.tracer.member(thing.type, name, walk.code.scope.module))
  // A method that the program defines is followed, with the receiver as `self`.
  if (found?.is === 'function' && found.code.name === name) return resultOf(walk, found, given, thing)
  // Conversions keep what is known; without this a text or a refusal would be lost at
  // `to_string()` or `into_response()`.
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
  // The result of any other call is not a known list.
  if (!node || to) return undefined
  const isNamed = /^(?:\w+::)*[A-Z][A-Z0-9_]+$/.test(node.text)
  const all = isNamed
    ? itemsOf(valueAt(walk, node.text.split('::'))).map(plainTextOf)
    : (evaluate(walk, names, node).items ?? []).map(({ text }) => text)
  // One unknown entry makes the whole list unknown, as does an empty one, so that nothing is
  // concluded from a part of it.
  return all.length > 0 && all.every((one) => one !== undefined) ? all : undefined
}

/** `FREE.iter().any(|free| request.path().starts_with(free))` */
function anyOf(walk: Walk, names: Names, test: Syntax, all: readonly string[]): Thing {
  const pattern = test.get('parameters')?.children[0]
  const found = all.map((text) => {
    // The closure's parameter is bound anew for each text and doesn't leak into the surrounding
    // names.
    const own: Names = new Map(names)
    fits(walk, own, pattern, { text })
    return evaluate(walk, own, test.get('body')).is
  })
  // One hit is enough for `true`, but `false` needs a certain miss for all texts.
  return found.includes('true') ? yes : found.every((is) => is === 'false') ? no : unsure
}

/** `request.path().starts_with("/public/")`, `FREE.contains(&request.path())` */
function textsCompared(
  name: string,
  { text }: Thing,
  other: Thing | undefined,
  all: readonly string[] | undefined,
): Thing | undefined {
  if (other?.text === undefined) return undefined
  // `/public/a` starts with `/public/`, so this gives `yes`; with `/admin` it gives `no`.
  if (text !== undefined && name === 'starts_with') return text.startsWith(other.text) ? yes : no
  if (text !== undefined && name === 'ends_with') return text.endsWith(other.text) ? yes : no
  return name === 'contains' && all ? (all.includes(other.text) ? yes : no) : undefined
}

/** What a function returns, as far as all its returns agree. */
function resultOf(
  { tracer, clues, depth }: Walk,
  code: Located<'function'>,
  given: readonly Thing[],
  self: Thing | undefined,
): Thing {
  // Passes on the same clues, so what the called function reads counts for its caller, and goes
  // one level deeper.
  const ends = endsOf(tracer, code, given, self, clues, depth + 1)
  // Errors about something else are left out, or a possible failure of the database would hide
  // what the other ways agree on.
  const things = ends.filter(({ isOther }) => !isOther).map(({ thing }) => thing)
  const result = things.length > 0 ? agreed(things) : unsure
  const { returns } = code.code
  const name = returns?.is === 'named' ? returns.name : ''
  const type =
    name === 'Self' || name === code.code.receiver?.type
      ? tracer.meanings.find(code.scope.module, code.code.receiver?.type ?? '')
      : tracer.meanings.find(code.scope.module, name)
  // The return type is added where nothing better is known, so that a method called on the result
  // can still be looked up.
  return result.is || result.of || !type || type.is !== 'type' ? result : { ...result, type }
}

/** `format!("__Host-{name}")` */
function formatted(names: Names, inside: string): string | undefined {
  const [, said] = /^\s*"([^"]*)"\s*$/.exec(inside) ?? []
  // Splitting with a captured group puts the names at odd places. With `name` as `sid`,
  // `__Host-{name}` splits into `__Host-`, `name` and an empty rest, and joins to `__Host-sid`.
  const parts = said?.split(/\{(\w+)\}/).map((one, at) => (at % 2 ? names.get(one)?.text : one))
  // A single unknown name makes the whole text unknown.
  return parts?.every((one) => one !== undefined) ? parts.join('') : undefined
}

const refusesByName = /\b(?:\w+::)*(?:not_authori[sz]ed|unauthori[sz]ed|forbidden)\(/i

/** `bail!(Unauthorized)`, `try_outcome!(User::from_request(request).await)` */
function ofMacro(walk: Walk, names: Names, node: Syntax): Thing {
  const name = node.get('macro')?.text.split('::').at(-1) ?? ''
  const inside = node.first('token_tree')?.text.slice(1, -1) ?? ''
  if (name === 'format') return { text: formatted(names, inside) }
  if (name === 'vec') return evaluate(walk, names, expressionIn(`[${inside}]`))
  // Macros such as `try_outcome!` act like `?`, so their argument goes through `tried`.
  if (/^try/.test(name)) return tried(walk, names, evaluate(walk, names, expressionIn(inside)))
  const written = walk.tracer.program.macro(name, walk.code.scope.module.path)?.source ?? ''
  const own = written
    .slice(Math.max(0, written.search(new RegExp(`\\bmacro_rules!\\s*${name}\\b`))))
    .split('\n}')[0]!
  if (/^(?:panic|unreachable|todo|unimplemented)$/.test(name)) {
    walk.ends.push({ thing: { is: 'error' }, isOther: true, isPassed: false })
    // Thrown directly instead of through `leave`, which would record the panic as an ordinary
    // error.
    throw left
  }
  const isLeaving = name === 'bail' || (written && /\breturn\b/.test(own))
  // `render!(errors::not_authorized(…))` is a page for those who may not.
  if (!isLeaving) return refusesByName.test(inside.replace(/"[^"]*"/g, '')) ? errorOf(walk, '401') : unsure
  // Both the argument and the macro's own text are searched for words of refusal, since either may
  // name the status.
  return leave(walk, names, errorOf(walk, inside + own))
}

/**
 * The parser needs a whole item, so the text is wrapped in a function and the first thing in its
 * body is taken out again.
 */
const expressionIn = (text: string): Syntax | undefined =>
  parse('rust', `fn a() { ${text} }`).first('function_item')?.get('body')?.children[0]
