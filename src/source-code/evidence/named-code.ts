import type { FunctionCode, Type } from '../code'
import type { LanguageId } from '../languages/languages'
import { onceIn } from '../program/names'
import type { Tracing } from '../program/natives'
import { typeAround } from '../program/program'
import type { Located, Module } from '../program/values'
import { Definitions, type Place } from './definitions'
import { type Excerpts, isRead, type Part } from './excerpts'

/** Of more types that build on one, none is shown. */
const mostKinds = 6
/** Longer types don't stand for those that are defined inside them. */
const longestAround = 4000

/** `const bookSchema = z.object({ … })` */
const definition = /^(?:(?:export )?(?:const|let|var) (\w+)|(\w+)(?::[^=\n]+)? = )/gm
/** Of these every file has some, and they say nothing of an operation. */
const usual = /^(?:app|log|logger|router)$/

const isWriting =
  /^(?:to_?(?:array|json|dict|representation|response)|as_dict|json_?serialize|(?:un)?marshal_?\w*|rules|casts|transform|build_?form|validate)$/i

const isFiltering =
  /^(?:on_?(?:authori[sz]|action_?execut|resource_?execut)|pre_?handle|can_?activate|do_?filter|process_?(?:request|view)|authenticate$|__call__$|invoke(?:_?async)?$)/i

/** Finds the types, values and functions that names in the text of a file stand for. */
export class NamedCode {
  readonly #meant = new Map<string, readonly Part[]>()
  /** The lines in which the values of a file are defined. */
  readonly #defined = new Map<Module, ReadonlyMap<string, number>>()
  readonly definitions: Definitions

  constructor(
    private readonly tracer: Tracing,
    private readonly excerpts: Excerpts,
  ) {
    this.definitions = new Definitions(tracer.program)
  }

  /** @param word `User`, `models.User`, `users.find(` */
  find(module: Module, word: string): readonly Part[] {
    return onceIn(this.#meant, `${module.path} ${word}`, () => this.#find(module, word))
  }

  /** The functions that may be called so, where following the program did not lead to any. */
  called(module: Module, word: string): readonly Part[] {
    return onceIn(this.#meant, `${module.path} ${word})`, () => {
      const [name, ...owners] = word.match(/\w+/g)!.toReversed()
      return this.definitions.function(name!, module, ...owners).flatMap((place) => this.#at(place, name!))
    })
  }

  /** `User.id` stands for the type as well. */
  #find(module: Module, word: string): readonly Part[] {
    const parts = word.replace('(', '').split(/\??\.|::|->|\\/)
    const value = this.value(module, parts[0]!, parts[1] ?? '')
    if (value) return [value]
    for (let end = parts.length; end > 0; end--) {
      if (!/^[A-Z]/.test(parts[end - 1]!) && (module.language !== 'go' || parts.length > 1)) continue
      const type = this.#typeNamed(module, parts.slice(0, end).join('.'))
      // `Users.find(…)`, where that is made of a `UsersSchema` somewhere
      const schema = `${parts[end - 1]}Schema`
      if (!type && module.language === 'javascript')
        return this.definitions.function(schema, module).flatMap((place) => this.#at(place, schema))
      if (!type) continue
      const constant = this.#constant(type, parts[end] ?? '')
      return constant ? [constant] : this.#partsOf(type)
    }
    const isOwn = parts.length === 1 || (parts.length === 2 && /^(?:this|self|cls|static)$/.test(parts[0]!))
    if (!isOwn || !word.endsWith('(')) return []
    const methods = [...module.types.values()].flatMap(({ code }) => code.methods)
    return methods
      .filter(({ name }) => name === parts.at(-1))
      .map((method) => this.excerpts.callable(module, method))
  }

  #partsOf(type: Located<'type'>): Part[] {
    const outer = typeAround.get(type.code)
    const whole = outer && this.excerpts.type(outer)
    if (whole && whole.text.length <= longestAround) return [whole]
    return [
      this.excerpts.type(type),
      ...this.#writing(type),
      ...this.#mixedInto(type),
      ...this.#kindsOf(type),
      ...this.#answering(type),
    ]
  }

  /** Of `Names.ID`, only that one: what else such a class holds says nothing. Of an enumeration, all may be sent. */
  #constant({ code, module }: Located<'type'>, name: string): Part | undefined {
    if (code.sort === 'enum' || !/^[A-Z][A-Z\d_]+$/.test(name)) return undefined
    const lines = this.tracer.program.excerpt(module.path, code.line, code.lastLine).split('\n')
    const at = lines.findIndex((line) => new RegExp(`\\b${name}\\b.*=`).test(line))
    return at < 0 ? undefined : this.excerpts.statement(module, code.line + at)
  }

  /** Some frameworks look for classes in places of their own: then the only one of that name is meant. */
  #typeNamed(module: Module, name: string): Located<'type'> | undefined {
    const { meanings, program } = this.tracer
    const found = meanings.find(module, name)
    if (found?.is === 'type') return found
    const last = name.slice(name.lastIndexOf('.') + 1)
    const [only, ...others] = found || last === name ? [] : program.defining(module.language, last)
    if (only && others.length === 0) return only.types.get(last)
    const [place] = this.definitions.type(last, module)
    return place && program.module(place.path)?.types.get(last)
  }

  /** What a definition that was found by its name alone belongs to. */
  #at({ path, line }: Place, name: string): Part[] {
    const module = this.tracer.program.module(path)
    if (!module) return []
    const isMeant = (one: FunctionCode) => one.name === name && one.line <= line + 1 && line <= one.lastLine
    const functions = [
      ...module.code.body.flatMap((one) => (one.is === 'function' ? [one.code] : [])),
      ...[...module.types.values()].flatMap(({ code }) => code.methods),
    ]
    const code = functions.find(isMeant)
    return [code ? this.excerpts.callable(module, code) : this.excerpts.statement(module, line)]
  }

  /** A long type is shown without its methods, and in Go each: these say what is sent or asked for nevertheless. */
  #writing({ code, module }: Located<'type'>): Part[] {
    const beside = [...module.methods].flatMap(([name, one]) =>
      name.startsWith(`${code.name}.`) ? [one] : [],
    )
    return [...code.methods, ...beside]
      .filter(({ name }) => isWriting.test(name))
      .map((method) => this.excerpts.callable(module, method))
  }

  /** `mapper.addMixIn(Trace.class, TraceMixIn.class)`: what that says of its fields counts. */
  #mixedInto({ code, module }: Located<'type'>): Part[] {
    if (module.language !== 'java') return []
    const names = ['MixIn', 'Mixin'].map((end) => code.name + end)
    return names.flatMap((name) => this.#typeNamed(module, name) ?? []).map((one) => this.excerpts.type(one))
  }

  /** `interface Trace {}` says nothing of what is sent: the types that build on it do. */
  #kindsOf({ code, module: { language } }: Located<'type'>): Part[] {
    const isData = code.methods.every(({ name }) => isRead.test(name))
    if (!isData || !(code.sort === 'interface' || code.abstract)) return []
    const kinds = this.building(language, code.name).filter(({ code: { bases } }) =>
      bases.some((base) => base.is === 'named' && base.name === code.name),
    )
    return kinds.length > mostKinds ? [] : kinds.map((one) => this.excerpts.type(one))
  }

  /** `class Quota : IRequest` is answered by `class QuotaHandler : IRequestHandler<Quota>`, or by any `Handle(Quota quota)`. */
  #answering({ code, module: { language } }: Located<'type'>): Part[] {
    const takes = ({ parameters }: FunctionCode) =>
      parameters.some(({ type }) => type?.is === 'named' && type.name.split('.').at(-1) === code.name)
    const building = this.building(language, code.name).filter(
      ({ code: { bases } }) => !bases.some((base) => base.is === 'named' && base.name === code.name),
    )
    const handling = this.tracer.program
      .handling(language, code.name)
      .flatMap(({ types }) => [...types.values()])
    const handlers = [...new Set([...building, ...handling])].flatMap(({ code: { methods }, module }) =>
      methods.filter(takes).map((method) => this.excerpts.callable(module, method)),
    )
    return handlers.length > mostKinds ? [] : handlers
  }

  /** What types of these names do with a request; in C#, the mark `[Verify]` stands for `VerifyAttribute`. */
  filtersBy(module: Module, names: readonly string[]): Part[] {
    return [...new Set(names)]
      .flatMap((name) => this.#typeNamed(module, name) ?? this.#typeNamed(module, `${name}Attribute`) ?? [])
      .flatMap((type) =>
        type.code.methods
          .filter(({ name }) => isFiltering.test(name))
          .map((method) => this.excerpts.callable(type.module, method)),
      )
  }

  /** The types that name this one before their members. */
  building(language: LanguageId, name: string): Located<'type'>[] {
    const modules = this.tracer.program.building(language, name)
    const isNamed = (one: Type): boolean => one.is === 'named' && (one.name === name || one.of.some(isNamed))
    return modules.flatMap(({ types }) => [...types.values()]).filter(({ code }) => code.bases.some(isNamed))
  }

  /**
   * Of scripts and Python: schemas and settings are values there.
   *
   * @param member of a whole file that goes by this name: `import * as users from './users'`
   */
  value(module: Module, name: string, member = ''): Part | undefined {
    if (module.language !== 'javascript' && module.language !== 'python') return undefined
    const own = this.#valueIn(module, name)
    if (own) return own
    const taken = module.code.imports.find(({ local }) => local === name)
    if (!taken) return undefined
    const wanted = taken.imported === '*' ? member : taken.imported
    return this.#exported(module, taken.from, wanted)
  }

  #exported(module: Module, from: string, name: string, depth = 0): Part | undefined {
    const other = this.tracer.names.moduleAt(from, module)
    if (!other || depth > 3) return undefined
    const own = this.#valueIn(other, name)
    if (own) return own
    for (const { as, from: next } of other.code.exports ?? []) {
      const found = next && (as === '*' || as === name) && this.#exported(other, next, name, depth + 1)
      if (found) return found
    }
    return undefined
  }

  #valueIn(module: Module, name: string): Part | undefined {
    const line = onceIn(this.#defined, module, () => this.#definedIn(module)).get(name)
    if (line) return this.excerpts.statement(module, line)
    const [made] = module.code.body.flatMap((one) =>
      one.is === 'function' && one.code.name === name ? [one.code] : [],
    )
    return made && this.excerpts.callable(module, made)
  }

  #definedIn({ path }: Module): ReadonlyMap<string, number> {
    const found = new Map<string, number>()
    const lines = this.tracer.program.excerpt(path, 1, Number.POSITIVE_INFINITY).split('\n')
    for (const [at, text] of lines.entries()) {
      for (const [, constant, name = constant!] of text.matchAll(definition))
        if (!usual.test(name) && !text.includes('= require(')) found.set(name, at + 1)
    }
    return found
  }
}
