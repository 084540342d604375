import type { JsonObject } from '../../../base/record'
import type { Type, TypeCode } from '../../code'
import type { Contract } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import type { Module, Typed } from '../../program/values'
import { each, int64, integer, markOf, number, string } from '../../types/basics'
import { omitsOfBean, spellingOfBean, writtenIn } from '../../types/java-beans'
import { isEmpty } from '../../types/left-open'
import type { Omits } from '../../types/rules'
import { schemasOf } from '../../types/schemas'
import { Marks } from '../marks'
import { mapperCode } from './json-mapper'
import { goTogether, onceAround } from './modules'
import { settingNamed } from './settings'

// What a program tells Jackson once of all that it writes.

/** How the mapper that a framework brings writes, unless a program tells it something else. */
export interface Usual {
  omits?: Omits | undefined
  /** Dates are numbers. */
  isCounting?: boolean
}

/** A mapper of the program's own: what frameworks usually tell theirs doesn't hold. */
const isOwn =
  /\bnew\s+(?:ObjectMapper|Jackson2ObjectMapperBuilder|MappingJackson2HttpMessageConverter)\(\s*\)|\bJsonMapper\.builder\(|\bJackson2ObjectMapperBuilder\.json\(|\bextends\s+(?:Object|Json)Mapper\b/

/** `mapper.configure(SerializationFeature.WRITE_DATES_AS_TIMESTAMPS, true)`, `mapper.enable(…)` */
const switched = (feature: string, code: string): boolean | undefined => {
  const [, how, to] =
    new RegExp(
      `\\b(configure|\\w*(?:en|dis)able\\w*|without?)\\([^;]*?\\b${feature}\\b\\s*(?:,\\s*(true|false))?`,
      'i',
    ).exec(code) ?? []
  return how === undefined ? undefined : to === undefined ? !/dis|without/i.test(how) : to === 'true'
}
const inMilliseconds = /\bWRITE_DATE_TIMESTAMPS_AS_NANOSECONDS\s*,\s*false\b/

/** Dates as numbers: a moment by the time since 1970, and one without a time zone by its parts. */
const asNumbers = (moment: JsonObject): Record<string, JsonObject> => ({
  ...each('Date Timestamp', int64),
  ...each('Instant ZonedDateTime OffsetDateTime', moment),
  ...each('LocalDate LocalTime LocalDateTime', { type: 'array', items: integer }),
})

/** `module.addSerializer(Long.class, ToStringSerializer.instance)`, `builder.serializerByType(Money.class, new MoneyWriter())` */
const setsWriter = /\b(?:addSerializer|serializerByType)\(\s*(\w+)\.(class|TYPE)\s*,\s*(?:new\s+)?(\w+)/g

/** `if (isSafe(number)) super.serialize(number, json, all); else json.writeString(number.toString());` */
function writtenBy(code: TypeCode, type: string): JsonObject {
  const body = JSON.stringify(code.methods.find(({ name }) => name === 'serialize')?.body ?? [])
  const isEither = /^(?:Long|Big\w+)$/.test(type) && /"super"/.test(body) && /"writeString"/.test(body)
  const number = type === 'BigDecimal' ? 'number' : 'integer'
  return isEither ? { anyOf: [{ type: number }, { type: 'string' }] } : writtenIn(code)
}

/** What serializers write that a program registers for all fields of a type. */
function* registered({ program }: Tracing, code: string): Generator<[string, JsonObject]> {
  for (const [, type = '', kind, writer = ''] of code.matchAll(setsWriter)) {
    const [own] = program.defining('java', writer).flatMap((one) => one.types.get(writer) ?? [])
    const isText =
      writer === 'ToStringSerializer' || /^(?:Local|Zoned|Offset)Date(?:Time)?Serializer$/.test(writer)
    const schema = isText ? string : own && writtenBy(own.code, type)
    if (schema && !isEmpty(schema)) yield [kind === 'TYPE' ? type.toLowerCase() : type, schema]
  }
}

/** The first of these settings that a program has. */
const said = ({ program }: Tracing, file: string, ...names: readonly string[]): string | undefined =>
  names.flatMap((name) => settingNamed(program, name, file) ?? [])[0]

/** Whether dates are numbers, as far as the program says it. */
function countsDates(tracer: Tracing, file: string, code: string): boolean | undefined {
  const isOne = isOwn.test(code)
  const places = ['spring.jackson.serialization', 'quarkus.jackson', 'jackson.serialization']
  const setting = isOne
    ? undefined
    : said(tracer, file, ...places.map((one) => `${one}.write-dates-as-timestamps`))
  if (setting !== undefined) return setting === 'true'
  const isTold = switched('WRITE_DATES_AS_TIMESTAMPS', code)
  if (isTold !== undefined) return isTold
  return /DateFormat\b/.test(code) ? false : isOne ? !isThird(tracer, file) : undefined
}

/** `mapper.setSerializationInclusion(Include.NON_NULL)`, `builder.serializationInclusion(…)` */
const includes =
  /\b(?:set)?(?:[sS]erializationInclusion|[dD]efaultPropertyInclusion|[pP]ropertyInclusion|[cC]hangeDefaultPropertyInclusion)\(([^;]*)/

/** What a program tells the mapper of all that it writes. */
const toldOf = onceAround((tracer, file) => {
  const code = mapperCode(tracer, file)
  const spelling =
    said(tracer, file, 'spring.jackson.property-naming-strategy') ??
    /\b(?:p|setP)ropertyNamingStrategy\(([^;]*?)\)/.exec(code)?.[1]
  const inclusion =
    includes.exec(code)?.[1] ??
    said(
      tracer,
      file,
      'spring.jackson.default-property-inclusion',
      'spring.jackson.serialization-inclusion',
      'quarkus.jackson.serialization-inclusion',
      'jackson.serialization-inclusion',
      'micronaut.serde.serialization.inclusion',
    )
  const [, writer] = /\baddSerializer\(\s*Enum\.class\s*,\s*new\s+(\w+)/.exec(code) ?? []
  const [own] = writer
    ? tracer.program.defining('java', writer).flatMap((one) => one.types.get(writer) ?? [])
    : []
  const body = JSON.stringify(own?.code.methods.find(({ name }) => name === 'serialize')?.body ?? [])
  const isCounting = countsDates(tracer, file, code)
  const moment = inMilliseconds.test(code) ? int64 : number
  return {
    isCounting,
    numbers: asNumbers(moment),
    registered: Object.fromEntries(registered(tracer, code)),
    spelling: spelling === undefined ? undefined : spellingOfBean(spelling),
    omits: inclusion === undefined ? undefined : omitsOfBean(inclusion),
    choices: /"toLowerCase"/.test(body) ? 'lowercase' : undefined,
  }
})

export function noteJackson(tracer: Tracing, file: string, usual: Usual = {}): void {
  const {
    isCounting = usual.isCounting,
    numbers,
    registered,
    spelling,
    omits,
    choices,
  } = toldOf(tracer, file)
  const { habits } = schemasOf(tracer)
  habits.instead = { ...(isCounting && numbers), ...registered }
  habits.spelling = spelling
  habits.choices = choices
  habits.omits = omits ?? usual.omits
}

/** A mapper of the program's own doesn't know the names of parameters, unless it is told to look for them. */
const hasOwnMapper = (tracer: Tracing, file: string): boolean => {
  const code = mapperCode(tracer, file)
  return (
    /\bnew\s+ObjectMapper\(/.test(code) && !/\bParameterNamesModule\b|\bfindAndRegisterModules\b/.test(code)
  )
}

/** `@JsonCreator Names(List<String> all)`: what comes in place of such an object. */
export function sentInstead(tracer: Tracing, typed: Typed): Typed | undefined {
  const meaning = tracer.meanings.of(typed)
  if (meaning.is !== 'defined') return undefined
  const { code, module, bound } = meaning
  const maker = code.methods.find((one) => markOf(one, 'JsonCreator'))
  const [only, another] = maker?.parameters ?? []
  if (!only?.type || another || markOf(only, 'JsonProperty')) return undefined
  const isDelegate = /"DELEGATING"/.test(JSON.stringify(markOf(maker!, 'JsonCreator')))
  const isField = code.fields.some(({ name }) => name === only.name)
  return isDelegate || !isField || hasOwnMapper(tracer, typed.module.path)
    ? { type: only.type, module, bound }
    : undefined
}

/** From its third version on, Jackson makes no record without its numbers and flags. */
export function noteNumbers(tracer: Tracing, { needed }: Contract, typed: Typed): void {
  const meaning = tracer.meanings.of(typed)
  if (meaning.is !== 'defined' || !isThird(tracer, typed.module.path)) return
  const { code, module } = meaning
  const source = tracer.program.excerpt(module.path, code.line, code.lastLine)
  if (!new RegExp(`\\brecord\\s+${code.name}\\b`).test(source)) return
  const names = code.fields.flatMap(({ name, type, fixed }) =>
    !fixed && type?.is === 'named' && /^(?:int|long|short|byte|double|float|boolean|char)$/.test(type.name)
      ? [name]
      : [],
  )
  if (names.length > 0) needed.set(code.fields, new Set([...(needed.get(code.fields) ?? []), ...names]))
}
/** Spring Boot has it from its fourth version on. */
const isThird = onceAround(({ program }, file) =>
  [...program.settings].some(
    ([path, text]) =>
      /(?:pom\.xml|\.gradle(?:\.kts)?|\.toml)$/.test(path) &&
      goTogether(program, path, file) &&
      (isFourthBoot.test(text) || (/\btools\.jackson\b/.test(text) && /\bspring-boot\b/.test(text))),
  ),
)
const isFourthBoot =
  /\bspring-?boot[\w.-]*["']?\s*(?:<\/artifactId>\s*<version>|\)?\s*version|[=:])\s*["']?4\.\d/i

/** `@JsonTypeInfo(use = NAME, include = WRAPPER_OBJECT)` puts all that a type has below its name: `{ "car": { … } }`. */
export function wrapperOf(tracer: Tracing, type: Type | undefined, module: Module): string | undefined {
  const meaning = type && tracer.meanings.of({ type, module })
  if (meaning?.is !== 'defined') return undefined
  const { code } = meaning
  const marks = new Marks(tracer, meaning.module)
  const isWrapped = /"WRAPPER_OBJECT"/.test(JSON.stringify(marks.find(code, 'JsonTypeInfo')?.args ?? []))
  return isWrapped ? (marks.text(marks.find(code, 'JsonTypeName'), 'value') ?? code.name) : undefined
}

/** With `UNWRAP_ROOT_VALUE`, all bodies stand below the name of their type. */
export function rootOf(tracer: Tracing, type: Type | undefined, module: Module): string | undefined {
  const meaning = type && tracer.meanings.of({ type, module })
  if (meaning?.is !== 'defined') return undefined
  const wrapper = wrapperOf(tracer, type, module)
  const setting = 'spring.jackson.deserialization.unwrap-root-value'
  if (wrapper !== undefined || settingNamed(tracer.program, setting, module.path) !== 'true') return wrapper
  const { code } = meaning
  const marks = new Marks(tracer, meaning.module)
  return marks.text(marks.find(code, 'JsonRootName'), 'value') ?? code.name
}
