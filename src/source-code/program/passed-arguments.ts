import type { Parameter, Type } from '../code'
import type { Construction } from './construction'
import type { Following } from './following'
import type { Call } from './natives'
import { holdsAny, isVague } from './vague'
import {
  allOf,
  isKnown,
  type Located,
  type Module,
  object,
  type Scope,
  texts,
  typedIn,
  unknown,
  unset,
  type Value,
} from './values'

/** Gives the parameters of a function what a call passes to them. */
export class PassedArguments {
  constructor(
    private readonly tracer: Following,
    private readonly construction: Construction,
  ) {}

  /** @param open type parameters that the call does not set */
  bind({ code }: Located<'function'>, call: Call, scope: Scope, open: readonly string[]): void {
    code.parameters.forEach((parameter, index) => {
      const passed = this.#passed(parameter, index, call, scope, code.parameters)
      const value = this.#valueOf(parameter, passed, call, scope)
      this.#bindOne(parameter, value, scope, open)
    })
  }

  /** @param others all that the function takes */
  #passed(
    { name, rest }: Parameter,
    index: number,
    call: Call,
    scope: Scope,
    others: readonly Parameter[],
  ): Value | undefined {
    if (rest === 'named') {
      const left = [...call.named].filter(([key]) => !others.some((one) => one.name === key))
      return { ...object(left), isWhole: true }
    }
    if (!rest) return call.named.get(name) ?? call.args[index]
    return {
      is: 'list',
      items: call.args.slice(index),
      ...(call.args.length <= index && { isNone: true as const }),
      ...(scope.module.language === 'python' && !call.hasMore && { isTuple: true as const }),
    }
  }

  /** What is passed, or what counts where nothing is. */
  #valueOf(parameter: Parameter, passed: Value | undefined, call: Call, scope: Scope): Value | undefined {
    const { marks, type, value: usual, optional } = parameter
    const { language } = scope.module
    const { isAnswering } = this.tracer.contract
    let value = passed
    // While a request is answered, an argument that is passed replaces the default, even if its value is unknown.
    const isHandedOver = (value !== undefined || call.hasMore) && isAnswering
    // `respond()`, where it takes `$data = null`: what a call of PHP leaves out surely is that.
    const isDefault = value === undefined && call.scope !== undefined && language === 'php'
    if (!isKnown(value) && usual && !isHandedOver) value = this.tracer.evaluate(usual, scope)
    if (isDefault && value?.is === 'constant' && isAnswering) value = { ...value, isSure: true }
    // `parseRequest(request)`, where a schema may be handed over, too
    const isWritten = call.scope !== undefined
    const isLeftOut = value === undefined && (optional || isWritten) && !usual && language === 'javascript'
    if (isLeftOut && isAnswering) value = unset
    return isKnown(value) ? value : (this.tracer.given(marks, scope.module, type) ?? value)
  }

  #bindOne(parameter: Parameter, passed: Value | undefined, scope: Scope, open: readonly string[]): void {
    const { name, to = name, type, rest } = parameter
    const typed = this.#typeFor(parameter, passed, scope, open)
    let value = passed
    // `func serve(h handler)`, called with a function: that has the methods of `handler` now.
    if (value?.is === 'function' && type?.is === 'named' && scope.module.language === 'go') {
      const meant = this.tracer.meanings.find(scope.module, type.name)
      if (meant?.is === 'type') value = this.construction.converted(meant, { args: [value] }) ?? value
    }
    // `authenticate(true)` means just that for the whole of the call, and so does `answer({ isBeta: true })`.
    if (value?.is === 'object' && typeof to !== 'string')
      value = { ...value, members: new Map([...value.members].map(([key, one]) => [key, meant(one)])) }
    else if (value) value = this.#meantBy(value, scope.module)
    this.tracer.bind(
      to,
      typed && !rest ? this.tracer.typed(value, typed) : (value ?? unknown),
      scope,
      (local, found) => scope.give(local, found),
    )
    if (type?.is === 'named' && type.name === 'any' && isSurelyThere(value)) scope.keepThere(name)
  }

  /** The type that says more than the argument, if one does. */
  #typeFor(
    { type, told: documented }: Parameter,
    value: Value | undefined,
    scope: Scope,
    open: readonly string[],
  ): ReturnType<typeof typedIn> | undefined {
    // `<T> Response answer(Optional<T> found)`, `answer(Page<?> cars)`: the argument says more than the type of the parameter.
    const isOpen =
      type &&
      isKnown(value) &&
      (holdsAny(type) || open.some((one) => JSON.stringify(type).includes(`"${one}"`)))
    // `prefix: str | None = None`: an argument that was not passed is surely None.
    const isNothing = value?.is === 'constant' && value.value === null && isText(type)
    // What documentation says of a parameter counts for what the request brings, and for what is unknown.
    const told = documented && this.tracer.contract.isAnswering ? documented : undefined
    const isTold = told && !isVague(told) && (!isKnown(value) || (value.is === 'input' && value.input.isPart))
    const own = type ?? (isTold ? told : undefined)
    return own && !isOpen && !isNothing ? typedIn(scope, own) : undefined
  }

  /** While a Java program is put together, `addServlets(null)` means just that, too. */
  #meantBy(value: Value, { language }: Module): Value {
    const isNothing = value.is === 'constant' && value.value === null
    return isNothing && language === 'java' && this.tracer.isStarting
      ? { ...value, isSure: true }
      : meant(value)
  }
}

/** `str` of Python, or that or nothing */
const isText = (type: Type | undefined): boolean =>
  type?.is === 'nullable' ? isText(type.of) : type?.is === 'named' && type.name === 'str'

/** Only `nil` itself equals that as an `any` of Go, not a pointer that leads nowhere. */
const isSurelyThere = (value: Value | undefined): boolean =>
  value !== undefined &&
  allOf(value).every(
    (one) => (/^(?:instance|object|list|text|shaped)$/.test(one.is) && !mayBeError(one)) || isBoolean(one),
  )

/** `func find() (car *Car, err error)`: there may be none. */
const mayBeError = (one: Value): boolean =>
  (one.is === 'shaped' && one.schema === texts) ||
  (one.is === 'instance' && one.typed.type.is === 'named' && one.typed.type.name === 'error')
const isBoolean = (one: Value) => one.is === 'constant' && typeof one.value === 'boolean'

const meant = (value: Value): Value =>
  value.is === 'constant' && typeof value.value === 'boolean' ? { ...value, isSure: true } : value
