import { onceIn } from '../../base/once-in'
import type { FunctionCode, Type } from '../code'
import type { LanguageId } from '../languages/languages'
import { goFolder } from '../program/links/go'
import type { Tracing } from '../program/natives'
import { typeAround } from '../program/program'
import type { Located, Module } from '../program/values'
import { Definitions, type Place } from './definitions'
import { type Excerpts, isActing, isRead, type Part } from './excerpts'
import { NamedValues } from './named-values'

/** Of more types that build on one, none is shown. */
const mostKinds = 6
const mostBases = 6
/** Longer types don't stand for those that are defined inside them. */
const longestAround = 4000

const isWriting =
  /^(?:to_?(?:array|json|dict|representation|response)|as_dict|json_?serialize|(?:un)?marshal_?\w*|rules|casts|transform|build_?form|validate|to_?internal_?value|has_?(?:object_?)?permission)$/i

const isFiltering =
  /^(?:on_?(?:authori[sz]|action_?execut|resource_?execut)|pre_?handle|can_?activate|do_?filter|process_?(?:request|view)|authenticate$|__call__$|invoke(?:_?async)?$|use$)/i

/** Finds the types, values and functions that names in the text of a file stand for. */
export class NamedCode {
  readonly #meant = new Map<string, readonly Part[]>()
  readonly values: NamedValues
  readonly definitions: Definitions

  constructor(
    private readonly tracer: Tracing,
    private readonly excerpts: Excerpts,
  ) {
    this.definitions = new Definitions(tracer.program)
    this.values = new NamedValues(tracer, excerpts)
  }

  /**
   * @param word `User`, `models.User`, `users.find(`
   * @param within the type in whose methods it stands
   */
  find(module: Module, word: string, within = ''): readonly Part[] {
    return onceIn(this.#meant, `${module.path} ${word} ${within}`, () => this.#find(module, word, within))
  }

  /** `path('orders/', ListOrders.as_view())`: the class answers as a whole. */
  views(module: Module, text: string): readonly Part[] {
    return Array.from(text.matchAll(/([\w.]+)\.as_view\(/g), ([, name]) => name!).flatMap((name) => {
      const type = this.#typeNamed(module, name)
      return type ? this.excerpts.whole(type) : []
    })
  }

  /** The functions that may be called so, where following the program did not lead to any. */
  called(module: Module, word: string): readonly Part[] {
    return onceIn(this.#meant, `${module.path} ${word})`, () => {
      const [said, ...before] = word.match(/\w+/g)!.toReversed()
      // `use orders::list_orders as list`
      const taken = module.code.imports.find(
        ({ local, imported }) => local === said && imported !== said && /^\w+$/.test(imported),
      )
      const name = taken?.imported ?? said!
      const owners = taken ? taken.from.match(/\w+/g)!.toReversed() : before
      return this.definitions.function(name, module, ...owners).flatMap((place) => this.#at(place, name))
    })
  }

  /** `User.id` stands for the type as well. */
  #find(module: Module, word: string, within: string): readonly Part[] {
    const parts = word.replace('(', '').split(/\??\.|::|->|\\/)
    const value = this.values.find(module, parts[0]!, parts[1] ?? '')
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
    // `.route('/orders', get(list_orders))`
    const isHandedOver = module.language === 'rust' && parts.length === 1 && !word.endsWith('(')
    if (isHandedOver)
      return module.code.imports.some(({ local }) => local === word) ? this.called(module, word) : []
    const isOwn = parts.length === 1 || (parts.length === 2 && /^(?:this|self|cls|static)$/.test(parts[0]!))
    if (!isOwn || !word.endsWith('(')) return []
    const holder = module.types.get(within)
    return holder
      ? this.#inherited(holder, parts.at(-1)!)
      : [...module.types.values()].flatMap((type) => this.#methods(type, parts.at(-1)!))
  }

  #methods({ code, module }: Located<'type'>, name: string): Part[] {
    return code.methods
      .filter((method) => method.name === name)
      .map((method) => this.excerpts.callable(module, method))
  }

  /** What a method calls on its own object is its type's, or that of a type which this builds on. */
  #inherited(type: Located<'type'>, name: string, depth = 0): Part[] {
    const own = this.#methods(type, name)
    if (own.length > 0 || depth > mostBases) return own
    for (const base of this.bases(type)) {
      const found = this.#inherited(base, name, depth + 1)
      if (found.length > 0) return found
    }
    return []
  }

  /** The types that this one builds on, as far as the project has them. */
  bases({ code, module }: Located<'type'>): Located<'type'>[] {
    return code.bases.flatMap((base) =>
      base.is === 'named' ? (this.#typeNamed(module, base.name) ?? []) : [],
    )
  }

  #partsOf(type: Located<'type'>): Part[] {
    const outer = typeAround.get(type.code)
    // `GetOrders` may hold a `Query`, and what handles that.
    const whole = outer && { ...this.excerpts.whole(outer), is: 'type' as const }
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

  /** Most words name none, and to look for them through all that a file imports takes long. */
  #isNoType({ language, types, code }: Module, name: string): boolean {
    return (
      /^(?:csharp|java)$/.test(language) &&
      /^\w+$/.test(name) &&
      !types.has(name) &&
      this.tracer.program.defining(language, name).length === 0 &&
      !code.imports.some(({ local }) => local === name)
    )
  }

  /** Some frameworks look for classes in places of their own: then the only one of that name is meant. */
  #typeNamed(module: Module, name: string): Located<'type'> | undefined {
    const { meanings, program } = this.tracer
    const found = this.#isNoType(module, name) ? undefined : meanings.find(module, name)
    if (found?.is === 'type' && !(module.language === 'csharp' && this.#isInner(found, module, name)))
      return found
    if (this.#isForeign(module, name)) return undefined
    // `r.Request` is a field: what is of another package in Go has the name of that before it.
    const [owner] = name.split('.')
    if (module.language === 'go' && !module.code.imports.some(({ local }) => local === owner))
      return undefined
    const last = name.slice(name.lastIndexOf('.') + 1)
    const [only, ...others] = found || last === name ? [] : program.defining(module.language, last)
    if (only && others.length === 0) return only.types.get(last)
    const [place] = this.definitions.type(last, module)
    const type = place && program.module(place.path)?.types.get(last)
    return type && this.#isInner(type, module, name) ? undefined : type
  }

  /** What is imported and not found is a package's own, but for scripts, whose packages may lie in the same folder. */
  #isForeign({ language, code }: Module, name: string): boolean {
    if (language === 'javascript') return false
    const [first] = name.split('.')
    return code.imports.some(({ local, from }) =>
      language === 'go'
        ? local === first && goFolder(this.tracer.program, from) === undefined
        : local === name,
    )
  }

  /** `Data` inside of a class is known to that only, elsewhere it needs its name before it. */
  #isInner(type: Located<'type'>, module: Module, name: string): boolean {
    return !name.includes('.') && type.module !== module && typeAround.has(type.code)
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
  #writing(type: Located<'type'>): Part[] {
    const { code, module } = type
    const beside = [...module.methods].flatMap(([name, one]) =>
      name.startsWith(`${code.name}.`) ? [one] : [],
    )
    // What a serializer of Python stores may be more than its fields.
    const isStoring = module.language === 'python' && /serializer$/i.test(code.name)
    // `impl FromStr for Size` is how a request's text becomes one, unless it says itself how it is read.
    const isParsed = module.language === 'rust' && !/\bDeserialize\b/.test(this.excerpts.type(type).text)
    return [...code.methods, ...beside]
      .filter(
        ({ name }) =>
          isWriting.test(name) ||
          (isStoring && /^(?:create|update)$/.test(name)) ||
          (isParsed && name === 'from_str'),
      )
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
    const isData = code.methods.every(({ name }) => isRead.test(name)) && !isActing.test(code.name)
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

  /** What does what a method of an interface, or an abstract one, only declares. */
  implementing({ module, text, name = '', within }: Part): Part[] {
    if (!within || !/\)[^(){}=]*;\s*$/.test(text)) return []
    const found = this.building(module.language, within).flatMap((type) => this.#methods(type, name))
    return found.length > mostKinds ? [] : found
  }

  /** In Rust, `user: User` may be what a request is asked for: `impl FromRequest for User`. */
  extracting(module: Module, head: string): Part[] {
    if (module.language !== 'rust') return []
    const types = new Set(head.match(/\b[A-Z]\w+/g))
    return [...types].flatMap((type) =>
      ['from_request', 'from_request_parts'].flatMap((name) =>
        this.definitions.function(name, module, type).flatMap((place) => this.#at(place, name)),
      ),
    )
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
}
