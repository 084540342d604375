import type { JsonObject } from '../../../base/record'
import type { TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import { each, int64, integer, number, string } from '../../types/basics'
import { spellingOfBean } from '../../types/java-beans'
import { omitsOfBean } from '../../types/java-inclusion'
import { writtenIn } from '../../types/java-serializers'
import { isEmpty } from '../../types/left-open'
import type { Habits, Omits } from '../../types/rules'
import { schemasOf } from '../../types/schemas'
import { mapperCode } from './json-mapper'
import { goTogether, onceAround } from './modules'
import { settingNamed } from './settings'

// What a program says once of all the JSON that it writes.

/** How the mapper that a framework brings writes, unless a program tells it something else. */
export interface Usual {
  omits?: Omits | undefined
  /** Dates are numbers. */
  isCounting?: boolean
  /** It isn't Jackson, and nobody tells it anything. */
  language?: Habits['language']
}

/** The program makes a mapper itself: what frameworks and settings tell theirs doesn't hold for that. */
const isMade =
  /\bnew\s+(?:ObjectMapper|Jackson2ObjectMapperBuilder|MappingJackson2HttpMessageConverter)\(\s*\)|\bJsonMapper\.builder\(|\bJackson2ObjectMapperBuilder\.json\(|\bextends\s+(?:Object|Json)Mapper\b/
/** Spring makes one that Spring Boot doesn't know. */
const isLeftToSpring = (code: string) =>
  /@EnableWebMvc\b|\bWebMvcConfigurationSupport\b/.test(code) &&
  !/\bMappingJackson2HttpMessageConverter\b|\bFastJson/.test(code)
const isOwn = (code: string) => isMade.test(code) || isLeftToSpring(code)

/** `mapper.configure(SerializationFeature.WRITE_DATES_AS_TIMESTAMPS, true)`, `mapper.enable(…)` */
const switched = (feature: string, code: string): boolean | undefined => {
  const [, how, to] =
    new RegExp(
      `\\b(configure|\\w*(?:en|dis)able\\w*|without?)\\([^;()]*\\b${feature}\\b\\s*(?:,\\s*(true|false))?`,
      'i',
    ).exec(code) ?? []
  return how === undefined ? undefined : to === undefined ? !/dis|without/i.test(how) : to === 'true'
}

/** `spring.jackson.serialization.write-dates-as-timestamps`, and how others call that */
const settingOf = ({ program }: Tracing, file: string, name: string): string | undefined =>
  ['spring.jackson', 'quarkus.jackson', 'jackson', 'micronaut.serde'].flatMap(
    (place) => settingNamed(program, `${place}.${name}`, file) ?? [],
  )[0]

/** Whether a feature of the mapper is on, if the program says it. */
export function isSwitchedOn(tracer: Tracing, file: string, feature: string): boolean | undefined {
  const code = mapperCode(tracer, file)
  const told = switched(feature, code)
  if (told !== undefined || isOwn(code)) return told
  const said = settingOf(tracer, file, `serialization.${feature}`) ?? settingOf(tracer, file, feature)
  return said === undefined ? undefined : said === 'true'
}

/** Spring Boot has it from its fourth version on. */
export const isThird = onceAround(({ program }, file) =>
  [...program.settings].some(
    ([path, text]) =>
      /(?:pom\.xml|\.gradle(?:\.kts)?|\.toml)$/.test(path) &&
      goTogether(program, path, file) &&
      (isFourthBoot.test(text) || (/\btools\.jackson\b/.test(text) && /\bspring-boot\b/.test(text))),
  ),
)
const isFourthBoot =
  /\bspring-?boot[\w.-]*["']?\s*(?:<\/artifactId>\s*<version>|\)?\s*version|[=:])\s*["']?4\.\d/i

/** Dates as numbers: a moment by the time since 1970, and one without a time zone by its parts. */
const asNumbers = (moment: JsonObject): Record<string, JsonObject> => ({
  ...each('Date Timestamp', int64),
  ...each('Instant ZonedDateTime OffsetDateTime Duration', moment),
  ...each('LocalDate LocalTime LocalDateTime', { type: 'array', items: integer }),
})

function areDatesNumbers(tracer: Tracing, file: string, code: string): boolean | undefined {
  const told = isSwitchedOn(tracer, file, 'WRITE_DATES_AS_TIMESTAMPS')
  if (told !== undefined || !isOwn(code)) return told
  return !/DateFormat\b/.test(code) && !isThird(tracer, file)
}

/**
 * `module.addSerializer(Long.class, ToStringSerializer.instance)`, `builder.serializerByType(Money.class, new MoneyWriter())`;
 * a serializer of the program's own may say itself what it is for.
 */
const setsWriter =
  /\b(?:addSerializer|serializerByType|serializers)\(\s*(?:(\w+)\.(class|TYPE)\s*,\s*)?(?:new\s+)?(\w+)/g

/** `if (isSafe(number)) super.serialize(number, json, all); else json.writeString(number.toString());` */
function writtenBy(code: TypeCode, type: string): JsonObject {
  const body = JSON.stringify(code.methods.find(({ name }) => name === 'serialize')?.body ?? [])
  const isEither = /^(?:Long|Big\w+)$/.test(type) && /"super"/.test(body) && /"writeString"/.test(body)
  const number = type === 'BigDecimal' ? 'number' : 'integer'
  return isEither ? { anyOf: [{ type: number }, { type: 'string' }] } : writtenIn(code)
}

/** `class MoneyWriter extends JsonSerializer<Money>` */
const typeWrittenBy = ({ bases }: TypeCode): string => {
  const [of] = bases.flatMap((base) => (base.is === 'named' ? base.of : []))
  return of?.is === 'named' ? of.name : ''
}

/** A class of the program that a file belongs to. */
const classNamed = ({ program }: Tracing, file: string, name: string): TypeCode | undefined =>
  program
    .defining('java', name)
    .filter(({ path }) => goTogether(program, path, file))
    .flatMap((one) => one.types.get(name) ?? [])[0]?.code

/** What serializers write that a program registers for all fields of a type. */
function* registered(tracer: Tracing, file: string, code: string): Generator<[string, JsonObject]> {
  for (const [, said, kind, writer = ''] of code.matchAll(setsWriter)) {
    const own = classNamed(tracer, file, writer)
    const type = said ?? (own ? typeWrittenBy(own) : '')
    const isText =
      writer === 'ToStringSerializer' || /^(?:Local|Zoned|Offset)Date(?:Time)?Serializer$/.test(writer)
    const schema = isText ? string : own && writtenBy(own, type)
    if (type && schema && !isEmpty(schema)) yield [kind === 'TYPE' ? type.toLowerCase() : type, schema]
  }
}

/** How the choices of enumerations are written. */
function choicesIn(tracer: Tracing, file: string, code: string): string | undefined {
  if (isSwitchedOn(tracer, file, 'WRITE_ENUMS_USING_INDEX')) return 'index'
  if (isSwitchedOn(tracer, file, 'WRITE_ENUMS_USING_TO_STRING')) return 'text'
  const [, name = ''] = /\baddSerializer\(\s*Enum\.class\s*,\s*new\s+(\w+)/.exec(code) ?? []
  const body = classNamed(tracer, file, name)?.methods.find((one) => one.name === 'serialize')?.body ?? []
  return /"toLowerCase"/.test(JSON.stringify(body)) ? 'lowercase' : undefined
}

/** `mapper.setVisibility(PropertyAccessor.FIELD, Visibility.ANY)`, `checker.withGetterVisibility(Visibility.NONE)` */
const setsVisibility = (code: string, of: string, to: string): boolean =>
  new RegExp(
    `[vV]isibility\\(\\s*(?:PropertyAccessor\\.)?(?:${of})\\s*,\\s*[\\w.]*\\b${to}\\b|\\bwith(?:${of})Visibility\\([\\w.]*\\b${to}\\b`,
    'i',
  ).test(code)

/** `builder.mixIn(Car.class, CarMixin.class)`, also of a map that is handed over */
function mixinsIn(tracer: Tracing, file: string, code: string): Habits['mixins'] {
  if (!/mix-?in/i.test(code)) return undefined
  const pairs = [...code.matchAll(/\(\s*(\w+)\.class\s*,\s*(\w+)\.class\s*\)/g)]
  return new Map(
    pairs.flatMap(([, type = '', mixin = '']) => {
      const own = classNamed(tracer, file, mixin)
      return own ? [[type, own] as const] : []
    }),
  )
}

/** `mapper.setSerializationInclusion(Include.NON_NULL)`, `builder.serializationInclusion(…)` */
const includes =
  /\b(?:set)?(?:[sS]erializationInclusion|[dD]efaultPropertyInclusion|[pP]ropertyInclusion|[cC]hangeDefaultPropertyInclusion)\(([^;]*)/

/** Other packages than Jackson, whose annotations count then, and what they leave out. */
function otherIn(
  { program }: Tracing,
  file: string,
  code: string,
): Pick<Habits, 'language' | 'omits' | 'hasOnlyFields'> | undefined {
  const preferred = ['spring.mvc.converters', 'spring.http.converters']
    .flatMap((one) => settingNamed(program, `${one}.preferred-json-mapper`, file) ?? [])
    .at(0)
  if (/\bnew\s+FastJson\w*Converter\(/.test(code))
    return {
      language: /\bSerializerFeature\b/.test(code) ? 'fastjson' : 'fastjson2',
      omits: /\bWrite(?:MapNullValue|Nulls)\b/.test(code) ? 'nothing' : 'null',
    }
  if (preferred === 'gson' || /\bnew\s+GsonHttpMessageConverter\(/.test(code))
    return {
      language: 'gson',
      hasOnlyFields: true,
      omits: /\bserializeNulls\(/.test(code) ? 'nothing' : 'null',
    }
  return undefined
}

/** What a program tells the mapper of all that it writes. */
const toldOf = onceAround((tracer, file) => {
  const code = mapperCode(tracer, file)
  const setting = (name: string) => (isOwn(code) ? undefined : settingOf(tracer, file, name))
  const spelling =
    setting('property-naming-strategy') ?? /\b(?:p|setP)ropertyNamingStrategy\(([^;]*?)\)/.exec(code)?.[1]
  const inclusion =
    includes.exec(code)?.[1] ??
    ['default-property-inclusion', 'serialization-inclusion', 'serialization.inclusion']
      .flatMap((name) => setting(name) ?? [])
      .at(0)
  const habits: Habits = {
    spelling: spelling === undefined ? undefined : spellingOfBean(spelling),
    omits: inclusion === undefined ? undefined : omitsOfBean(inclusion),
    choices: choicesIn(tracer, file, code),
    mixins: mixinsIn(tracer, file, code),
    hasAllFields: setsVisibility(code, 'FIELD|ALL', 'ANY'),
    hasOnlyFields: setsVisibility(code, 'GETTER', 'NONE'),
    lacksUnfetched:
      /\bnew\s+Hibernate\w*Module\(/.test(code) && switched('FORCE_LAZY_LOADING', code) !== true,
    language: undefined,
    ...otherIn(tracer, file, code),
  }
  return {
    habits,
    areDatesNumbers: areDatesNumbers(tracer, file, code),
    numbers: asNumbers(/\bWRITE_DATE_TIMESTAMPS_AS_NANOSECONDS\s*,\s*false\b/.test(code) ? int64 : number),
    registered: Object.fromEntries(registered(tracer, file, code)),
  }
})

/** What another package than Jackson writes, whatever a mapper of the program is told. */
const untold = ({ language }: Usual): ReturnType<typeof toldOf> => ({
  habits: { ...plainHabits, language },
  areDatesNumbers: false,
  numbers: {},
  registered: {},
})
const plainHabits: Habits = {
  spelling: undefined,
  omits: undefined,
  choices: undefined,
  mixins: undefined,
  hasAllFields: false,
  hasOnlyFields: false,
  lacksUnfetched: false,
}

/** Notes how the JSON of a file is written. */
export function noteJson(tracer: Tracing, file: string, usual: Usual = {}): void {
  const {
    habits,
    areDatesNumbers = usual.isCounting,
    numbers,
    registered,
  } = usual.language ? untold(usual) : toldOf(tracer, file)
  Object.assign(schemasOf(tracer).habits, habits, {
    omits: habits.omits ?? usual.omits,
    instead: { ...(areDatesNumbers && numbers), ...registered },
  })
}
