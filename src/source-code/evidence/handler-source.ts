import { onceIn } from '../../base/once-in'
import type { OpenParts } from '../../codescan/model/scan-result'
import type { FunctionCode } from '../code'
import { codeOf } from '../frameworks/handler-code'
import type { FoundRoute, Route } from '../frameworks/routes'
import type { Contract } from '../program/contract'
import { folderOf } from '../program/links/paths'
import type { Tracing } from '../program/natives'
import { once } from '../program/once'
import { allOf, type Located, type Value } from '../program/values'
import { Distances } from './distances'
import { Excerpts, holding, isActing, type Part, quoted } from './excerpts'
import { MappedTypes } from './mapped-types'
import { NamedCode } from './named-code'
import { ProgramRules } from './program-rules'
import { isComment } from './shown-lines'
import { fitting, ShownParts } from './shown-parts'

/** So much text is as far to go as one step from name to name; all fields of a type count. */
const step = { function: 6000, value: 6000, type: 8000 }
const longest = 1.5
/** `.map((user) => …)` belongs to what is around it. */
const isPiece = /^\s*(?:\.|return\b)/
/** So much farther away is what may only share a name. */
const guess = 1.5
/** What is farther away says nothing of the open parts. */
const farthest = 5

/** These tell how an operation fails, or who may call it. */
const isOfRefusal = {
  type: /(?:error|exception|guard|policy|logger)s?$/i,
  function: /error|exception|guard|permission|logger|audit|^(?:notfound|badrequest|unauthorized|forbid)/i,
}
const isOfRequest = /(?:request|command|input|params|query)$/i

/** What lies there serves all operations, and says something only of those that are there for it. */
const isBehind =
  /(?:^|[/_.-])(?:auth\w*|identity\w*|jwt\w*|json_?web_?token|secrets?|log(?:s|ger|ging)?|tracing|telemetry|metrics|migrations)(?=[/_.-]|$)/i

/** Many things have functions of these names: `router.get(`, `cache.get(` */
const isUsual =
  /^(?:add|all|call|create|delete|find|get|init|load|new|patch|post|put|run|save|set|update|use)$/

const readsRequest = /req(?:uest)?\b|\bheaders?\b|\bcookies?\b|\b(?:ctx|context)\b|getparameter/i
/** What a service or a database has at hand says nothing of an answer; what a controller takes may. */
const isHolder = ({ is, name = '', isAround }: Part) => is === 'type' && isActing.test(name) && !isAround

/** `get_current_user`, `requireAdmin`, `AuthGuard.canActivate` */
const looksWho =
  /auth(?!or)|current_?user|permission|require|protect|guard|verif|can_?activate|token|session|api_?key|log_?in|credential/i
/** `LoginInterceptor`, `shop.middleware.TokenMiddleware` */
const filterNames = /\b[A-Z]\w+(?:Middleware|Interceptor|Filter|Authenticat(?:ion|or))\b/g
/** As much of the middleware is shown beside all else. */
const mostGuards = 4000
const mostAsked = 30
/** More than these belong to middleware. */
const mostHanded = 4
const longestHolder = 5000
const mostUnnamed = 4000

/** Finds the code that tells what operations take and answer, and who may call them. */
class HandlerSources {
  readonly #excerpts: Excerpts
  readonly #named: NamedCode
  readonly #distances = new Distances()
  readonly #rules: ProgramRules
  readonly #mapped: MappedTypes
  /** What parts name that may look who is asking. */
  readonly #asked = new Map<string, readonly Part[]>()

  constructor(tracer: Tracing) {
    this.#excerpts = new Excerpts(tracer.program)
    this.#named = new NamedCode(tracer, this.#excerpts)
    this.#rules = new ProgramRules(tracer.program)
    this.#mapped = new MappedTypes(tracer.program, this.#excerpts)
  }

  /**
   * The handler, and below it the types, values and functions that it names, then what those name, each after a line with
   * its place: of these first what leads to the open parts of the contract. What runs before the handler comes last, with what
   * holds for all operations.
   *
   * @param guards what stands before its router
   * @param helpers what the program calls on the way to the answer
   * @param room the most characters
   */
  of(
    { route, guards }: Pick<FoundRoute, 'route' | 'guards'>,
    helpers: Contract['helpers'],
    room: number,
    known: OpenParts,
  ): string {
    // Where only the sign-in is open, the rest is looked at as well.
    const isWide = !known.isAsked && !known.isAnswered
    const open = isWide ? { ...known, isAsked: true, isAnswered: true } : known
    const functions = this.#byName(helpers)
    const isForIt = isBehind.test(route.module.path)
    const isMade = ({ module: { path }, is }: Part) =>
      is !== 'type' && path !== route.module.path && this.#named.definitions.isGenerated(path)
    const detour = (part: Part) =>
      (!isForIt && isBehind.test(part.module.path)) || isMade(part) ? farthest - 1 : detourTo(part, open)
    const last = this.#wrapper(route)
    const shown = new ShownParts(room, (part, most) => this.#distances.nearest(part, open, most), last)
    const waiting = new Map<string, { part: Part; distance: number }>()
    const named = new Set<string>()
    const wait = (part: Part, distance: number) => {
      const key = placeOf(part)
      named.add(key).add(part.name ?? '')
      if (distance < (waiting.get(key)?.distance ?? farthest)) waiting.set(key, { part, distance })
    }
    const follow = () => {
      while (waiting.size > 0 && !shown.isFull) {
        const [key, { part, distance }] = nearestOf(waiting)
        waiting.delete(key)
        const one = shown.add(part)
        if (!one || isHolder(one)) continue
        const unnamed = [...this.#mapped.of(one), ...this.#named.implementing(one)]
        for (const next of unnamed) wait(next, distance + 1)
        for (const [word, far] of this.#distances.of(one, open, distance)) {
          // Others of its own name take something else.
          if (one.is === 'function' && word === `${one.name}(`) continue
          const meant = this.#meantBy(word, one, functions).filter((next) => !isMade(next))
          for (const next of meant) wait(next, far + lengthOf(next) + detour(next))
          if (meant.length > 0) continue
          for (const next of this.#guessed(word, one)) wait(next, far + guess + lengthOf(next) + detour(next))
        }
      }
    }
    const start = [...this.#start(route), ...this.#handedTo(route, helpers)]
    for (const [at, part] of start.entries()) wait(part, at / 100)
    const chosen = this.#chosen(route)
    for (const part of chosen) wait(part, 0.3)
    // `self.get_serializer()` is made of what the class says, unless a method chooses.
    const isSaid = (part: Part) => chosen.length === 0 && /\bserializer_class\b/.test(part.text)
    for (const part of this.#around(route)) wait(part, isSaid(part) ? 0.5 : 2)
    follow()
    const isNamed = (part: Part) => named.has(placeOf(part)) || named.has(part.name ?? '')
    for (const part of unnamedOf([...functions.values()].flat(), isNamed, open))
      wait(part, 2 + lengthOf(part) + detour(part))
    follow()
    if (last) shown.add(last)
    const rules = this.#rules.near(route.module)
    const filters = [...this.#marksOf(route), ...(rules.join('\n').match(filterNames) ?? [])]
    const above = this.#rules.above(route)
    const before = [
      ...this.#named.filtersBy(route.module, filters),
      ...start
        .slice(0, 1)
        .flatMap(({ module, text }) => this.#named.extracting(module, text.split('{', 1)[0]!)),
      ...start.flatMap((part) => this.#askedBy(part, part.text + above.join())),
      ...this.#asking([...guards, ...route.handlers.slice(0, -1)], functions),
    ]
    // `setup_request` calls `enable_authz`, and that reads the key.
    for (const part of before) if (before.length < mostAsked) before.push(...this.#askedBy(part))
    const ruling = rules.map(withoutGaps)
    const isInRules = (one: Part) => ruling.some((rule) => rule.includes(withoutGaps(one.text)))
    const unseen = before.filter(
      (one) => !shown.holds(one) && !isInRules(one) && !before.some((other) => isInside(one, other)),
    )
    return [shown.text, ...fitting(unseen, Math.min(room, mostGuards)), ...above, ...rules].join('\n\n')
  }

  /** `[Verify]`, `@RequiresLogin`: what stands on a handler, or on its class. */
  #marksOf(route: Route): string[] {
    const handler = codeOf(route)
    const types = handler ? holding(handler.code, handler.scope.module) : []
    return [handler?.code, ...types.map(({ code }) => code)].flatMap((one) =>
      (one?.marks ?? []).map(({ name }) => name),
    )
  }

  /** `app.Get("/orders", s.requireAdmin(s.list))` names who looks who is asking. */
  #askedBy(part: Part, text = part.text): readonly Part[] {
    return onceIn(this.#asked, `${placeOf(part)} ${text.length}`, () => {
      const names = new Set(
        text.match(/[\w$]+(?:(?:\.|->|::)[\w$]+)*/g)?.filter((name) => looksWho.test(name)),
      )
      return [...names].flatMap((name) => {
        const meant = this.#named.find(part.module, `${name}(`)
        return meant.length > 0 ? meant : this.#guessed(`${name}(`, part)
      })
    })
  }

  /** Middleware, and what is called that may look who is asking. */
  #asking(guards: readonly Value[], functions: ReadonlyMap<string, Part[]>): Part[] {
    const before = guards
      .flatMap(allOf)
      .flatMap((one) => (one.is === 'function' ? [this.#excerpts.callable(one.scope.module, one.code)] : []))
    return [...before, ...[...functions].flatMap(([name, parts]) => (looksWho.test(name) ? parts : []))]
  }

  #byName(helpers: Contract['helpers']): ReadonlyMap<string, Part[]> {
    const found = new Map<string, Part[]>()
    for (const [code, module] of helpers) {
      const part = this.#excerpts.callable(module, code)
      // What a mark makes has no code of its own.
      if (/[({]/.test(part.text)) onceIn(found, code.name, () => []).push(part)
    }
    return found
  }

  /** The handler, and what adds its route. */
  #start(route: Route): Part[] {
    const { module } = route
    const handler = codeOf(route)
    const exported = this.#exportedAs(route)
    if (exported) return [exported, ...this.#saidOf(route)]
    const added = this.#excerpts.statement(module, route.line)
    if (!handler) return [...this.#named.views(module, added.text), ...this.#marked(route), added]
    // What marks a method says as much as what is in it.
    if (isWithin(handler, added) && handler.code.marks.length === 0) return [added]
    const own = this.#partOf(handler)
    const written = this.#named.implementing(own)
    return isWithin(handler, added)
      ? [own, ...written]
      : [own, added, ...this.#handedOver(handler, added), ...written]
  }

  /** `PUT.apiDoc = { … }` */
  #saidOf({ module, method }: Route): Part[] {
    const found = this.#excerpts.saying(
      module,
      (line) => line.startsWith(`${method}.`) && /^\w+\.\w+ = /.test(line),
    )
    return found ? [found] : []
  }

  /** `{"/orders", "GET", h.wrapped(h.list)}` of a table, where what adds the routes names none of them. */
  #handedOver({ code, scope: { module } }: Located<'function'>, added: Part): Part[] {
    const name = new RegExp(`\\b${code.name}\\b(?!\\()`)
    if (!code.name || added.module === module || name.test(added.text)) return []
    const isOwn = (number: number) => code.line <= number && number <= code.lastLine
    const found = this.#excerpts.saying(
      module,
      (line, number) => name.test(line.replace(quoted, '')) && !isComment(line) && !isOwn(number),
    )
    return found ? [found] : []
  }

  /** `return func(w, r) { next.ServeHTTP(w, r) }` names nobody: what answers takes the same. */
  #handedTo(route: Route, helpers: Contract['helpers']): Part[] {
    const handler = codeOf(route)
    if (!handler || handler.code.name || route.module.language !== 'go') return []
    const typesOf = ({ parameters }: FunctionCode) => JSON.stringify(parameters.map(({ type }) => type))
    const taken = typesOf(handler.code)
    return [...helpers]
      .filter(([code]) => code !== handler.code && code.parameters.length > 0 && typesOf(code) === taken)
      .slice(0, mostHanded)
      .map(([code, module]) => this.#excerpts.callable(module, code))
  }

  /** `#[ApiResource] class Order`: what answers is made of that. */
  #marked({ module, line }: Route): Part[] {
    const isMarked = ({ code }: Located<'type'>) =>
      code.marks.some((mark) => mark.line <= line) && line <= code.line
    return [...module.types.values()].filter(isMarked).map((type) => this.#excerpts.type(type))
  }

  /** `export const GET = wrapped(async (request) => …)` */
  #exportedAs({ module, method }: Route): Part | undefined {
    return module.language === 'javascript' ? this.#named.values.find(module, method) : undefined
  }

  /** What it wraps the same way is the same for many others. */
  #wrapper(route: Route): Part | undefined {
    const [handler, exported] = [codeOf(route), this.#exportedAs(route)]
    return handler && exported && !isWithin(handler, exported) ? this.#partOf(handler) : undefined
  }

  /** The class that the handler belongs to: what holds for all of its methods may stand there. */
  #around(route: Route): Part[] {
    const handler = codeOf(route)
    const own = handler ? holding(handler.code, handler.scope.module) : []
    // What marks the class below counts as well: `[ApiController] class BaseController`.
    const types = [...own, ...own.flatMap((type) => this.#named.bases(type))]
    // `class Create : PageModel` may hold what handles its own commands.
    const isWhole = ({ code }: Located<'type'>) => code.inner.some(({ methods }) => methods.length > 0)
    return types.map((type) => {
      const whole = isWhole(type) ? this.#excerpts.whole(type) : undefined
      return whole && whole.text.length <= longestHolder
        ? { ...whole, is: 'type' as const, isAround: true as const }
        : this.#excerpts.around(type)
    })
  }

  /** In Python, the framework itself asks a class of views what it sends, and who may call. */
  #chosen({ module, handlers }: Route): Part[] {
    if (module.language !== 'python') return []
    const views = handlers
      .flatMap(allOf)
      .flatMap((one) =>
        one.is === 'function' ? holding(one.code, one.scope.module) : one.is === 'type' ? [one] : [],
      )
    return views.flatMap((view) =>
      ['get_serializer_class', 'get_permissions'].flatMap((asked) =>
        this.#named.find(view.module, `self.${asked}(`, view.code.name),
      ),
    )
  }

  #partOf({ code, scope: { module } }: Located<'function'>): Part {
    return this.#excerpts.callable(module, code)
  }

  #meantBy(word: string, part: Part, functions: ReadonlyMap<string, Part[]>): readonly Part[] {
    const { module, is, name, isOutline, within } = part
    const meant = this.#named.find(module, word, within ?? (is === 'type' ? name : undefined))
    if (isOutline) return meant.filter((one) => one.module !== module || one.is !== 'function')
    const [said = '', owner = ''] = word.match(/[\w$]+/g)!.toReversed()
    const called = (functions.get(said) ?? []).filter(
      (one) => one.module !== module || one.lastLine !== part.lastLine,
    )
    // Each package may have a `FromContext`: that of the owner is meant, or else the nearest.
    const own = called.filter((one) =>
      owner ? isOf(owner, one) : folderOf(one.module.path) === folderOf(module.path),
    )
    const isClear = own.length > 0 || (owner !== '' && isUsual.test(said))
    return [...meant, ...(isClear ? own : called)]
  }

  /** What may be called so, where following the program did not lead to any: others may only share the name. */
  #guessed(word: string, { module, isOutline }: Part): readonly Part[] {
    return isOutline || !word.endsWith('(') || word.startsWith('__') ? [] : this.#named.called(module, word)
  }
}

export const handlerSources = once((tracer: Tracing) => new HandlerSources(tracer))

function nearestOf<Waiting extends { distance: number }>(
  waiting: ReadonlyMap<string, Waiting>,
): [string, Waiting] {
  let nearest: [string, Waiting] | undefined
  for (const one of waiting) if (!nearest || one[1].distance < nearest[1].distance) nearest = one
  return nearest!
}

/** What is called without being named: what a framework finds by itself, and middleware, which may read a request. */
function unnamedOf(
  called: readonly Part[],
  isNamed: (part: Part) => boolean,
  { isAsked }: OpenParts,
): readonly Part[] {
  let left = mostUnnamed
  return called
    .toSorted((one, other) => one.text.length - other.text.length)
    .filter((part) => {
      const { text } = part
      if (isPiece.test(text) || isNamed(part) || !readsRequest.test(text)) return false
      if (!isAsked && /\bnext\b/.test(text)) return false
      left -= text.length
      return left > 0
    })
}

const placeOf = ({ module, line, lastLine }: Part) => `${module.path} ${line} ${lastLine}`

const lengthOf = ({ text, is }: Part) => Math.min(longest, text.length / step[is])

const plain = (text: string) => text.replace(/[^a-z\d]/gi, '').toLowerCase()
/** `orderCache.get(` is rather in an `OrderCache`, or in `order-cache.ts`. */
const isOf = (owner: string, { within = '', module }: Part) =>
  /^(?:self|this|cls|static|super|c|s|r|h)$/.test(owner) || plain(within + module.path).includes(plain(owner))

/** The type says more than `getName() { return this.name; }`. */
const isAccessor = ({ name = '', text }: Part) => text.length < 250 && /^(?:[gs]et|is|has)[A-Z_]/.test(name)

/** What says little of the open parts is shown where there is room left. */
function detourTo(part: Part, { isAsked }: OpenParts): number {
  const { name = '', is, module } = part
  if (
    isOfRefusal[is === 'type' ? 'type' : 'function'].test(name) ||
    /errors?\.\w+$|exceptions?\b/i.test(module.path)
  )
    return 6
  if (is !== 'type') return isAccessor(part) ? 2 : 0
  return isActing.test(name) ? 2 : isOfRequest.test(name) && !isAsked ? 2 : 0
}

/** Rules are shown without comments and empty lines. */
const withoutGaps = (text: string) =>
  text
    .split('\n')
    .filter((line) => line.trim() && !isComment(line))
    .join('\n')

const isInside = (one: Part, other: Part): boolean =>
  one.module === other.module &&
  one.line >= other.line &&
  one.lastLine <= other.lastLine &&
  one.text.length < other.text.length

const isWithin = ({ code, scope }: Located<'function'>, { module, line, lastLine }: Part): boolean =>
  scope.module === module && line <= code.line && code.lastLine <= lastLine
