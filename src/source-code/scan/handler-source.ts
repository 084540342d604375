import type { OpenParts } from '../../codescan/model/scan-result'
import type { FunctionCode, Type } from '../code'
import { codeOf } from '../frameworks/handler-code'
import type { Route } from '../frameworks/routes'
import type { LanguageId } from '../languages/languages'
import type { Contract } from '../program/contract'
import { onceIn } from '../program/names'
import type { Tracing } from '../program/natives'
import { once } from '../program/once'
import { typeAround } from '../program/program'
import type { Located, Module } from '../program/values'
import { Excerpts, isRead, type Part, quoted } from './excerpts'
import { ShownParts } from './shown-parts'

/** Of more types that build on one, none is shown. */
const mostKinds = 6
/** Longer types don't stand for those that are defined inside them. */
const longestAround = 4000

/** Longer parts come after the others that are as near. */
const longestAtOnce = 3000

const comment = /^[ \t]*(?:\/\/|#(?!\[)|\*|\/\*).*$/gm
/** In PHP, classes are also named in quotes. */
const unlessClass = (text: string) => (text.includes('\\') ? text.slice(1, -1) : "''")
/** These have half of the program at hand: `func (h *Handler) list()`, `List([FromServices] Connection connection)` */
const holders = /^func \([^)\n]*\)|\[FromServices\]\s*[\w.]+|\bState<[\w:<>]+/gm
/** `User`, `models.User`, `$this->users->find(` */
const names = /[A-Za-z_][\w$]*(?:(?:\??\.|::|->|\\)[A-Za-z_][\w$]*)*\(?/g
/** `const bookSchema = z.object({ … })` */
const definition = /^(?:(?:export )?(?:const|let|var) (\w+)|(\w+)(?::[^=\n]+)? = )/gm
/** Of these every file has some, and they say nothing of an operation. */
const usual = /^(?:app|log|logger|router)$/

const saysNothing =
  /^(?:return|await|async|this|self|res|response|request|json|ctx|context|data|err|error|status|null|none|true|false|new)$/i

const isWriting = /^(?:to_?(?:array|json|dict|representation|response)|as_dict|json_?serialize|rules|casts)$/i

/** Finds the code that tells what operations take and answer. */
class HandlerSources {
  /** What a name means in a file. */
  readonly #meant = new Map<string, readonly Part[]>()
  /** The lines in which the values of a file are defined. */
  readonly #defined = new Map<Module, ReadonlyMap<string, number>>()
  readonly #excerpts: Excerpts

  constructor(private readonly tracer: Tracing) {
    this.#excerpts = new Excerpts(tracer.program)
  }

  /**
   * The handler, and below it the types, values and functions that it names, then what those name, each after a line with
   * its place. What runs before the handler comes last.
   *
   * @param helpers what the program calls on the way to the answer
   * @param room the most characters
   * @param open what is named beside one of these comes before all others
   */
  of(route: Route, helpers: Contract['helpers'], room: number, open: OpenParts): string {
    const functions = this.#byName(helpers)
    const shown = new ShownParts(room, this.#wrapper(route))
    const start = this.#start(route)
    const isOpen = speaksOf([...open.names, ...(open.isAnswer ? answeredBy(start[0]!) : [])])
    const add = (part: Part): Part[] => {
      const one = shown.add(part)
      if (!one) return []
      const beside = this.#namedIn({ ...one, text: linesOf(one, isOpen) }, functions)
      return [one, ...beside.flatMap(add)]
    }
    const follow = (first: Part[], around: Part[]) => {
      let added = first.flatMap(add)
      while (added.length > 0) {
        const named = added.flatMap((part) => this.#namedIn(part, functions))
        added = [...named, ...around].toSorted(shortFirst).flatMap(add)
        around = []
      }
    }
    follow(start, this.#around(route))
    follow([...[...functions.values()].flat().toSorted(shortFirst), ...(shown.last ? [shown.last] : [])], [])
    return shown.text
  }

  #byName(helpers: Contract['helpers']): ReadonlyMap<string, Part[]> {
    const found = new Map<string, Part[]>()
    for (const [code, module] of helpers) {
      const part = this.#excerpts.part(module, code.line, code.lastLine)
      // What a mark makes has no code of its own.
      if (/[({]/.test(part.text)) onceIn(found, code.name, () => []).push(part)
    }
    return found
  }

  /** The handler, and what adds its route. */
  #start(route: Route): Part[] {
    const { module } = route
    const handler = codeOf(route)
    const added = this.#exportedAs(route) ?? this.#excerpts.statement(module, route.line)
    if (!handler || this.#exportedAs(route)) return [added]
    return isWithin(handler, added) ? [added] : [this.#partOf(handler), added, ...this.#written(handler)]
  }

  /** `export const GET = wrapped(async (request) => …)` */
  #exportedAs({ module, method }: Route): Part | undefined {
    return this.#value(module, method)
  }

  /** What it wraps the same way is the same for many others. */
  #wrapper(route: Route): Part | undefined {
    const [handler, exported] = [codeOf(route), this.#exportedAs(route)]
    return handler && exported && !isWithin(handler, exported) ? this.#partOf(handler) : undefined
  }

  /** The class that the handler belongs to: what holds for all of its methods may stand there. */
  #around(route: Route): Part[] {
    const handler = codeOf(route)
    const types = handler ? this.#holding(handler.code, handler.scope.module) : []
    return types.map((type) => this.#excerpts.outline(type, true))
  }

  #partOf({ code, scope: { module } }: Located<'function'>): Part {
    return this.#excerpts.callable(module, code)
  }

  /** The methods that do what an interface only declares. */
  #written({ code, scope: { module } }: Located<'function'>): Part[] {
    const declaring = this.#holding(code, module).find((type) => type.code.sort === 'interface')
    if (!declaring) return []
    return this.#building(module.language, declaring.code.name).flatMap((type) =>
      type.code.methods
        .filter(({ name }) => name === code.name)
        .map((method) => this.#excerpts.callable(type.module, method)),
    )
  }

  #holding(code: FunctionCode, { types }: Module): Located<'type'>[] {
    return [...types.values()].filter((type) => type.code.methods.some(({ line }) => line === code.line))
  }

  #namedIn({ module, text, isOutline, callable }: Part, functions: ReadonlyMap<string, Part[]>): Part[] {
    const said = text.replace(comment, '').replace(holders, '').replace(quoted, unlessClass)
    const words = [...new Set(said.match(names))]
    // Others of its own name take something else.
    const meant = words
      .filter((word) => word !== `${callable}(`)
      .flatMap((word) => onceIn(this.#meant, `${module.path} ${word}`, () => this.#find(module, word)))
    if (isOutline) return meant.filter((part) => part.module !== module || part.callable === undefined)
    return [...meant, ...words.flatMap((word) => functions.get(/[\w$]*(?=\(?$)/.exec(word)![0]) ?? [])]
  }

  /** The type, value or method of the same file that a name stands for; `User.id` stands for the type as well. */
  #find(module: Module, word: string): readonly Part[] {
    const parts = word.replace('(', '').split(/\??\.|::|->|\\/)
    const value = this.#value(module, parts[0]!)
    if (value) return [value]
    for (let end = parts.length; end > 0; end--) {
      if (!/^[A-Z]/.test(parts[end - 1]!)) continue
      const type = this.#typeNamed(module, parts.slice(0, end).join('.'))
      if (!type) continue
      const outer = typeAround.get(type.code)
      const whole = outer && this.#excerpts.type(outer)
      if (whole && whole.text.length <= longestAround) return [whole]
      return [
        this.#excerpts.type(type),
        ...this.#writing(type),
        ...this.#kindsOf(type),
        ...this.#answering(type),
      ]
    }
    const isOwn = parts.length === 1 || (parts.length === 2 && /^(?:this|self|cls|static)$/.test(parts[0]!))
    if (!isOwn || !word.endsWith('(')) return []
    const methods = [...module.types.values()].flatMap(({ code }) => code.methods)
    return methods
      .filter(({ name }) => name === parts.at(-1))
      .map((method) => this.#excerpts.callable(module, method))
  }

  /** Some frameworks look for classes in places of their own: then the only one of that name is meant. */
  #typeNamed(module: Module, name: string): Located<'type'> | undefined {
    const { meanings, program } = this.tracer
    const found = meanings.find(module, name)
    if (found?.is === 'type') return found
    const last = name.slice(name.lastIndexOf('.') + 1)
    const [only, ...others] = found || last === name ? [] : program.defining(module.language, last)
    return others.length === 0 ? only?.types.get(last) : undefined
  }

  /** A long type is shown without its methods: these say what is sent or asked for nevertheless. */
  #writing({ code, module }: Located<'type'>): Part[] {
    return code.methods
      .filter(({ name }) => isWriting.test(name))
      .map((method) => this.#excerpts.callable(module, method))
  }

  /** `interface Trace {}` says nothing of what is sent: the types that build on it do. */
  #kindsOf({ code, module: { language } }: Located<'type'>): Part[] {
    const isData = code.methods.every(({ name }) => isRead.test(name))
    if (!isData || !(code.sort === 'interface' || code.abstract)) return []
    const kinds = this.#building(language, code.name).filter(({ code: { bases } }) =>
      bases.some((base) => base.is === 'named' && base.name === code.name),
    )
    return kinds.length > mostKinds ? [] : kinds.map((one) => this.#excerpts.type(one))
  }

  /** `class Quota : IRequest` is answered by `class QuotaHandler : IRequestHandler<Quota>`, or by any `Handle(Quota quota)`. */
  #answering({ code, module: { language } }: Located<'type'>): Part[] {
    const takes = ({ parameters }: FunctionCode) =>
      parameters.some(({ type }) => type?.is === 'named' && type.name.split('.').at(-1) === code.name)
    const building = this.#building(language, code.name).filter(
      ({ code: { bases } }) => !bases.some((base) => base.is === 'named' && base.name === code.name),
    )
    const handling = this.tracer.program
      .handling(language, code.name)
      .flatMap(({ types }) => [...types.values()])
    const handlers = [...new Set([...building, ...handling])].flatMap(({ code: { methods }, module }) =>
      methods.filter(takes).map((method) => this.#excerpts.callable(module, method)),
    )
    return handlers.length > mostKinds ? [] : handlers
  }

  /** The types that name this one before their members. */
  #building(language: LanguageId, name: string): Located<'type'>[] {
    const modules = this.tracer.program.building(language, name)
    const isNamed = (one: Type): boolean => one.is === 'named' && (one.name === name || one.of.some(isNamed))
    return modules.flatMap(({ types }) => [...types.values()]).filter(({ code }) => code.bases.some(isNamed))
  }

  /** Of scripts and Python: schemas and settings are values there. */
  #value(module: Module, name: string): Part | undefined {
    if (module.language !== 'javascript' && module.language !== 'python') return undefined
    const line = onceIn(this.#defined, module, () => this.#definitions(module)).get(name)
    if (line) return this.#excerpts.statement(module, line)
    const taken = module.code.imports.find(({ local }) => local === name)
    return taken && this.#exported(module, taken.from, taken.imported)
  }

  #exported(module: Module, from: string, name: string, depth = 0): Part | undefined {
    const other = this.tracer.names.moduleAt(from, module)
    if (!other || depth > 3) return undefined
    const line = onceIn(this.#defined, other, () => this.#definitions(other)).get(name)
    if (line) return this.#excerpts.statement(other, line)
    for (const { as, from: next } of other.code.exports ?? []) {
      const found = next && (as === '*' || as === name) && this.#exported(other, next, name, depth + 1)
      if (found) return found
    }
    return undefined
  }

  #definitions({ path }: Module): ReadonlyMap<string, number> {
    const found = new Map<string, number>()
    const lines = this.tracer.program.excerpt(path, 1, Number.POSITIVE_INFINITY).split('\n')
    for (const [at, text] of lines.entries()) {
      for (const [, constant, name = constant!] of text.matchAll(definition))
        if (!usual.test(name) && !text.includes('= require(')) found.set(name, at + 1)
    }
    return found
  }
}

export const handlerSources = once((tracer: Tracing) => new HandlerSources(tracer))

/** `createdAt`, `created_at` and `CreatedAt` */
const plain = (name: string) => name.replaceAll('_', '').toLowerCase()

/** `return response.JSON(w, stack)`: all that leads to `stack` matters. */
function answeredBy({ text }: Part): string[] {
  const last = text.split('\n').findLast((line) => /\w/.test(line)) ?? ''
  return (
    last
      .match(/\w{3,}/g)
      ?.filter((word) => !saysNothing.test(word))
      .slice(-1) ?? []
  )
}

/** Whether a line names one of these. */
function speaksOf(open: readonly string[]): (line: string) => boolean {
  const spelled = new Set(open.map(plain))
  return (line) => (line.match(/\w+/g) ?? []).some((word) => spelled.has(plain(word)))
}

/** Also the first one of a type, which says what that builds on. */
const linesOf = ({ text, isType }: Part, isWanted: (line: string) => boolean): string =>
  text
    .split('\n')
    .filter(
      (line) => isWanted(line) || (isType && /^\s*(?:export |public )?(?:abstract )?class\b/.test(line)),
    )
    .join('\n')

const shortFirst = (one: Part, other: Part) => Number(isLong(one)) - Number(isLong(other))
const isLong = ({ text }: Part) => text.length > longestAtOnce

const isWithin = ({ code, scope }: Located<'function'>, { module, line, lastLine }: Part): boolean =>
  scope.module === module && line <= code.line && code.lastLine <= lastLine
