import type { JsonObject } from '../../../base/record'
import type { Type, TypeCode } from '../../code'
import type { Contract } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import type { Program } from '../../program/program'
import type { Module, Typed } from '../../program/values'
import { isTestFile } from '../../test-files'
import { each, int64, integer, markOf, number } from '../../types/basics'
import { spellingOfBean, writtenIn } from '../../types/java-beans'
import { isEmpty } from '../../types/left-open'
import { schemasOf } from '../../types/schemas'
import { Marks } from '../marks'
import { goTogether, onceAround } from './modules'
import { settingNamed } from './settings'

// What a program tells Jackson once of all that it writes.

const settings = [
  'spring.jackson.serialization.write-dates-as-timestamps',
  'quarkus.jackson.write-dates-as-timestamps',
]

/** `mapper.configure(SerializationFeature.WRITE_DATES_AS_TIMESTAMPS, true)`, `mapper.enable(…)` */
const turnsOn =
  /\b(?:configure|enable|featuresToEnable)\(\s*[\w.]*\bWRITE_DATES_AS_TIMESTAMPS\s*(?:,\s*true\s*)?\)/
const inMilliseconds = /\bWRITE_DATE_TIMESTAMPS_AS_NANOSECONDS\s*,\s*false\b/

/** A mapper of the program's own writes dates as numbers, unless it is told how else. */
const isPlain = (code: string): boolean =>
  /\bnew\s+ObjectMapper\(\s*\)/.test(code) &&
  !/\bWRITE_DATES_AS_TIMESTAMPS\b|\b\w*DateFormat\b|\bfindAndRegisterModules\b|\b(?:registerModules?|addSerializer)\(/.test(
    code,
  )

const customizing = (program: Program, file: string): string =>
  ['ObjectMapperCustomizer', 'ContextResolver', 'JacksonJsonProvider', 'JacksonJaxbJsonProvider']
    .flatMap((name) => program.building('java', name))
    .filter(({ path }) => !path.includes('src/test/') && goTogether(program, path, file))
    .map(({ path }) => program.excerpt(path, 1, Number.POSITIVE_INFINITY))
    .join('\n')

/** Dates as numbers: a moment by the time since 1970, and one without a time zone by its parts. */
const asNumbers = (moment: JsonObject): Record<string, JsonObject> => ({
  ...each('Date Timestamp', int64),
  ...each('Instant ZonedDateTime OffsetDateTime', moment),
  ...each('LocalDate LocalTime LocalDateTime', { type: 'array', items: integer }),
})

/** `module.addSerializer(Long.class, ToStringSerializer.instance)`, `builder.serializerByType(Money.class, new MoneyWriter())` */
const setsWriter = /\b(?:addSerializer|serializerByType)\(\s*(\w+)\.(class|TYPE)\s*,\s*(?:new\s+)?(\w+)/g
const mayConfigure =
  /(?:Jackson|Json|Mapper|Module|Mvc|Web|Config\w*|Serializ\w*|Custom\w*|Application)\w*\.java$/

/** `if (isSafe(number)) super.serialize(number, json, all); else json.writeString(number.toString());` */
function writtenBy(code: TypeCode, type: string): JsonObject {
  const body = JSON.stringify(code.methods.find(({ name }) => name === 'serialize')?.body ?? [])
  const isEither = /^(?:Long|Big\w+)$/.test(type) && /"super"/.test(body) && /"writeString"/.test(body)
  const number = type === 'BigDecimal' ? 'number' : 'integer'
  return isEither ? { anyOf: [{ type: number }, { type: 'string' }] } : writtenIn(code)
}

/** What serializers write that a program registers for all fields of a type. */
function* registered(program: Program, file: string): Generator<[string, JsonObject]> {
  for (const path of program.paths) {
    if (!mayConfigure.test(path) || isTestFile(path) || !goTogether(program, path, file)) continue
    const source = program.excerpt(path, 1, Number.POSITIVE_INFINITY)
    for (const [, type = '', kind, writer = ''] of source.matchAll(setsWriter)) {
      const [own] = program.defining('java', writer).flatMap((one) => one.types.get(writer) ?? [])
      const schema = writer === 'ToStringSerializer' ? { type: 'string' } : own && writtenBy(own.code, type)
      if (schema && !isEmpty(schema)) yield [kind === 'TYPE' ? type.toLowerCase() : type, schema]
    }
  }
}

const writtenInstead = onceAround((tracer, file): Record<string, JsonObject> => {
  const { program } = tracer
  const said = settings.flatMap((name) => settingNamed(program, name, file) ?? [])[0]
  const code = customizing(program, file)
  const areNumbers = said === 'true' || (said === undefined && (turnsOn.test(code) || isPlain(code)))
  return {
    ...(areNumbers && asNumbers(inMilliseconds.test(code) ? int64 : number)),
    // What other mappers are told, this one doesn't know.
    ...(!isPlain(code) && Object.fromEntries(registered(program, file))),
  }
})

/** `spring.jackson.property-naming-strategy: SNAKE_CASE`, `mapper.setPropertyNamingStrategy(SNAKE_CASE)` */
const spelledEverywhere = onceAround((tracer, file): string | undefined => {
  const { program } = tracer
  const said = settingNamed(program, 'spring.jackson.property-naming-strategy', file)
  if (said) return spellingOfBean(said)
  for (const path of program.paths) {
    if (!mayConfigure.test(path) || isTestFile(path) || !goTogether(program, path, file)) continue
    // A mapper that is kept for one purpose says nothing of the others.
    const source = program.excerpt(path, 1, Number.POSITIVE_INFINITY)
    const [, style] = /\b(?:p|setP)ropertyNamingStrategy\(([^;]*?)\)/.exec(source) ?? []
    if (style && makesMapper.test(source)) return spellingOfBean(style)
  }
  return undefined
})
const makesMapper =
  /\b(?:Jackson2ObjectMapperBuilder(?:Customizer)?|ObjectMapperCustomizer|ContextResolver)\b|@Bean\b[^{;]*\bObjectMapper\b/

/** `module.addSerializer(Enum.class, new LowerCaseWriter())` holds for all choices. */
const choicesSpelled = onceAround(({ program }, file): string | undefined => {
  for (const path of program.paths) {
    if (!mayConfigure.test(path) || isTestFile(path) || !goTogether(program, path, file)) continue
    const source = program.excerpt(path, 1, Number.POSITIVE_INFINITY)
    const [, writer] = /\baddSerializer\(\s*Enum\.class\s*,\s*new\s+(\w+)/.exec(source) ?? []
    const [own] = writer ? program.defining('java', writer).flatMap((one) => one.types.get(writer) ?? []) : []
    const body = JSON.stringify(own?.code.methods.find(({ name }) => name === 'serialize')?.body ?? [])
    if (/"toLowerCase"/.test(body)) return 'lowercase'
  }
  return undefined
})

export function noteJackson(tracer: Tracing, file: string): void {
  const { habits } = schemasOf(tracer)
  habits.instead = writtenInstead(tracer, file)
  const spelling = spelledEverywhere(tracer, file)
  if (spelling) habits.spelling = spelling
  else delete habits.spelling
  const choices = choicesSpelled(tracer, file)
  if (choices) habits.choices = choices
  else delete habits.choices
}

/** A mapper of the program's own doesn't know the names of parameters, unless it is told to look for them. */
const hasOwnMapper = onceAround(({ program }, file): boolean =>
  program.paths.some((path) => {
    if (!mayConfigure.test(path) || isTestFile(path) || !goTogether(program, path, file)) return false
    const source = program.excerpt(path, 1, Number.POSITIVE_INFINITY)
    return (
      makesMapper.test(source) &&
      /\bnew\s+ObjectMapper\(/.test(source) &&
      !/\bParameterNamesModule\b|\bfindAndRegisterModules\b/.test(source)
    )
  }),
)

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
