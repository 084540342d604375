import { canonicalJson } from '../../../base/canonical-json'
import type { JsonObject } from '../../../base/record'
import type { Knowledge, Native, Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { type Module, oneOf, shaped, type Value } from '../../program/values'
import { isTestFile } from '../../test-files'
import { each, integer, string } from '../../types/basics'
import { choicesAsText, omits } from '../../types/csharp'
import { writtenIn } from '../../types/csharp-converters'
import type { Habits } from '../../types/rules'
import { schemasOf } from '../../types/schemas'
import { sets } from './aspnet-asked'
import { spellingIn } from './aspnet-json-names'
import { OfProgram } from './aspnet-programs'

// How a program writes JSON. Controllers and endpoints without them are told so in different places.

type Writer = 'controllers' | 'endpoints'
interface Said extends Habits {
  /** A class that can't be read spells the names of properties. */
  areNamesUnread?: boolean
}
const said = new OfProgram((): Partial<Record<Writer, Said>> => ({}))

const withoutComments = (source: string) => source.replace(/\/\*[\s\S]*?\*\/|(?<!:)\/\/.*/g, '')

/** `.AddJsonOptions(options => …)` says it of all that controllers answer. */
const noting =
  (writer?: Writer, more: Habits = {}): Native =>
  ({ tracer, args, self }) => {
    const configure = args.find((one) => one.is === 'function')
    const { code, scope } = configure?.is === 'function' ? configure : {}
    const own = scope ? tracer.program.excerpt(scope.module.path, code!.line, code!.lastLine) : ''
    // Only what is set tells which of two types of that name is meant: `Configure<JsonOptions>(options => …)`
    const of = writer ?? (/\.SerializerOptions\b/.test(own) ? 'endpoints' : 'controllers')
    const isNewtonsoft = more.isNewtonsoft || /\.SerializerSettings\b/.test(own)
    const now = said.now(tracer)
    const known = now[of]
    // With Newtonsoft's package, `AddJsonOptions` says nothing any more, in whatever order they stand.
    if (known?.isNewtonsoft && !isNewtonsoft) return self
    const source = [own, ...(scope ? sharedIn(tracer, scope.module, own) : [])]
      .map(withoutComments)
      .join('\n')
    now[of] = {
      ...(known?.isNewtonsoft === isNewtonsoft && known),
      isNewtonsoft,
      ...habitsIn(tracer, source),
    }
    return self
  }
export const noteJson = noting()
/** `app.UseFastEndpoints(config => config.Serializer.Options.PropertyNamingPolicy = null)` */
export const noteSerializer = noting('endpoints')

/** What code that sets up a serializer says of all that this writes. */
function habitsIn(tracer: Tracing, source: string): Said {
  const instead = { ...(writesNumbersAsText.test(source) && numbersAsText), ...convertedIn(tracer, source) }
  const [choices, spelling, omitted] = [choicesAsText(source), spellingIn(tracer, source), omits(source)]
  return {
    ...(choices !== undefined && { choices }),
    ...(spelling === 'unread'
      ? { areNamesUnread: true }
      : spelling && { spelling: spelling.as, lowersNamed: spelling.lowersNamed === true }),
    ...(omitted && { omits: omitted }),
    ...(/\bIncludeFields\s*=\s*true/.test(source) && { hasAllFields: true }),
    ...(Object.keys(instead).length > 0 && { instead }),
  }
}

const writesNumbersAsText = /\bNumberHandling\s*=[^;]*\bWriteAsString\b/
const numbersAsText = each('int short byte uint ushort long ulong float double decimal', string)

/** The names that a basic type has besides that of its class. */
const called: Record<string, string> = {
  Int16: 'short',
  Int32: 'int',
  Int64: 'long',
  UInt32: 'uint',
  UInt64: 'ulong',
  Single: 'float',
  Double: 'double',
  Decimal: 'decimal',
  Boolean: 'bool',
  String: 'string',
}
const basic =
  /^(?:u?(?:int|long|short)|float|double|decimal|bool|string|DateTime(?:Offset)?|DateOnly|TimeOnly|TimeSpan|Guid)$/

/** `Converters.Add(new TextConverter(Kinds.Int64))`: what classes of the program's own make of basic types. */
function convertedIn(tracer: Tracing, source: string): Record<string, JsonObject> {
  const found: Record<string, JsonObject> = {}
  for (const [, name = '', given = ''] of source.matchAll(
    /\bnew\s+(\w*Converter\w*)(?:<[^<>()]*>)?\(([^()]*)\)/g,
  )) {
    if (/^Unix\w*Converter$/.test(name)) Object.assign(found, each('DateTime DateTimeOffset', integer))
    const type = tracer.program.defining('csharp', name).flatMap((one) => one.types.get(name) ?? [])[0]
    if (!type) continue
    const { code, module } = type
    const asks = code.methods.find((one) => one.name === 'CanConvert')
    const text = asks ? tracer.program.excerpt(module.path, asks.line, asks.lastLine) : ''
    const bases = code.bases.flatMap((one) => (one.is === 'named' ? one.of : []))
    const named: string[] = [
      ...bases.flatMap((one) => (one.is === 'named' ? one.name : [])),
      ...Array.from(
        text.matchAll(/\bTypeCode\.(\w+)|\btypeof\((\w+)\??\)/g),
        ([, one, other]) => `${one ?? other}`,
      ),
    ]
    // What it is made with may choose among them.
    const chosen = named.filter((one) => new RegExp(`\\b${one}\\b`).test(given))
    const written = writtenIn(code)
    for (const one of chosen.length > 0 ? chosen : named) {
      const own = called[one] ?? one
      if (written && basic.test(own)) found[own] = written
    }
  }
  return found
}

/** Where a method of the program's own hands on those options, only their names show what they are for. */
const saidElsewhere = once((tracer: Tracing): Habits => {
  const found: Habits = {}
  for (const path of tracer.program.paths) {
    if (!path.endsWith('.cs') || isTestFile(path)) continue
    const source = withoutComments(tracer.program.excerpt(path, 1, Number.POSITIVE_INFINITY))
    if (!/\boptions\.JsonSerializerOptions\b/.test(source)) continue
    const choices = /Converters\.Add\(/.test(source) ? choicesAsText(source) : undefined
    if (choices !== undefined) found.choices ??= choices
    found.omits ??= omits(/\bJsonSerializerOptions\.DefaultIgnore.*/.exec(source)?.[0] ?? '')
  }
  return found
})

const isFrom = ({ code }: Module, names: RegExp) => code.imports.some(({ from }) => names.test(from))
/** The system before this one, which keeps the names of the code. */
export const isOlder = (module: Module): boolean => isFrom(module, /^System\.Web\.(?:Mvc|Http)\b/)
const camelCased = sets(/\bCamelCasePropertyNamesContractResolver\b/)
/** Only controllers of Web API can be told otherwise. */
const olderHabits = (tracer: Tracing, module: Module): Habits => {
  const isTold = !isFrom(module, /^System\.Web\.Mvc\b/) && camelCased(tracer)
  return isTold ? {} : { spelling: '' }
}

/** From here on, types are written as one part of a program does it. */
export function writeFor(tracer: Tracing, module: Module, writer: Writer): void {
  const own = said.near(tracer, module).flatMap((one) => one[writer] ?? [])[0]
  const usual: Habits = isOlder(module)
    ? olderHabits(tracer, module)
    : writer === 'controllers'
      ? own?.isNewtonsoft
        ? {}
        : saidElsewhere(tracer)
      : { isNewtonsoft: false }
  const { areNamesUnread, ...habits } = { ...usual, ...own }
  if (areNamesUnread) tracer.contract.gaps.add('response-schema-unknown')
  // Types that are written alike are described once.
  schemasOf(tracer).habits = { ...habits, writer: canonicalJson(habits) ?? '' }
}

/** Options that a class of the program keeps for all: `JsonDefaults.PascalCase`, and those that it makes them of. */
function* sharedIn(tracer: Tracing, module: Module, source: string, depth = 0): Generator<string> {
  // `options.JsonSerializerOptions.ConfigureForShop()`, which the program adds to the options
  for (const [, name = ''] of depth < 3 ? source.matchAll(/\.([A-Z]\w*)\(/g) : []) {
    for (const { code, scope } of tracer.names.methods.extensions(module, name)) {
      const [{ type } = {}] = code.parameters
      if (type?.is !== 'named' || !/^Json\w*(?:Options|Settings)$/.test(type.name)) continue
      const text = tracer.program.excerpt(scope.module.path, code.line, code.lastLine)
      yield text
      yield* sharedIn(tracer, scope.module, text, depth + 1)
    }
  }
  // `ConfigureJson(registry, options.JsonSerializerOptions)`, of the same class
  for (const [, name = ''] of depth < 3
    ? source.matchAll(/(?<![.\w])([A-Z]\w*)\([^;]{0,200}?\bJsonSerializerOptions\b/g)
    : []) {
    for (const { code } of module.types.values())
      for (const method of code.methods.filter((one) => one.name === name)) {
        const text = tracer.program.excerpt(module.path, method.line, method.lastLine)
        yield text
        yield* sharedIn(tracer, module, text, depth + 1)
      }
  }
  for (const [, owner = '', member = ''] of source.matchAll(/\b([A-Z]\w*)\.(\w+)/g)) {
    const type = tracer.names.find(module, owner, 'type')
    if (type?.is !== 'type') continue
    const { line, lastLine } = type.code
    const whole = tracer.program.excerpt(type.module.path, line, lastLine)
    const names = new Set([member])
    for (const name of names) {
      const method = type.code.methods.find((one) => one.name === name)
      const text = method
        ? tracer.program.excerpt(type.module.path, method.line, method.lastLine)
        : textOfMember(whole, name)
      if (names.size > mostShared) return
      yield text
      for (const [other] of text.matchAll(/\b_?[a-zA-Z]\w*Options\b/g)) names.add(other)
    }
  }
}
const mostShared = 10

/** What a field or a property of a class is set to. */
function textOfMember(source: string, name: string): string {
  const start = new RegExp(`\\b${name}\\s*=>?`).exec(source)
  if (!start) return ''
  let depth = 0
  for (let at = start.index; at < source.length; at++) {
    const sign = source.charAt(at)
    if (sign === '{') depth++
    else if (sign === '}') depth--
    else if (sign === ';' && depth <= 0) return source.slice(start.index, at)
  }
  return source.slice(start.index)
}

/** Texts that the program has written as JSON itself, each with what it holds. */
const texts = new WeakMap<Value, { held: Value; habits: Habits }>()

/** `JsonConvert.SerializeObject(car)`, which keeps the names of the code unless it is told otherwise there. */
const write =
  (isNewtonsoft: boolean): Native =>
  ({ tracer, args: [held, options], module, line }) => {
    const text = shaped(string)
    const source = options ? tracer.program.excerpt(module.path, line, line + linesOfOptions) : ''
    const isTold = !options || /\bnew\s+JsonSerializer(?:Settings|Options)\b/.test(source)
    const isUsual = /CamelCase|\.Web\b/.test(source)
    const habits = { isNewtonsoft, ...(!isUsual && { spelling: '' }), ...habitsIn(tracer, source) }
    if (held && isTold) texts.set(text, { held, habits })
    return text
  }
const linesOfOptions = 10

/** What a text holds that the program has written as JSON. */
export function jsonIn(tracer: Tracing, text: Value | undefined): Value | undefined {
  const written = text && texts.get(oneOf(text))
  if (!written) return undefined
  const schemas = schemasOf(tracer)
  const { habits } = schemas
  schemas.habits = { ...written.habits, writer: canonicalJson(written.habits) ?? '' }
  const schema = schemas.ofValue(written.held)
  schemas.habits = habits
  return shaped(schema)
}

export const json: Knowledge['calls'] = {
  'JsonConvert.SerializeObject': write(true),
  'JsonSerializer.Serialize': write(false),
  'any.AddJsonOptions': noting('controllers'),
  'any.AddNewtonsoftJson': noting('controllers', { isNewtonsoft: true }),
  'any.ConfigureHttpJsonOptions': noting('endpoints'),
}
