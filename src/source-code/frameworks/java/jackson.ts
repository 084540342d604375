import type { JsonObject } from '../../../base/record'
import type { Program } from '../../program/program'
import { each, int64, integer, number } from '../../types/basics'
import { schemasOf } from '../../types/schemas'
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

const customizing = (program: Program, file: string): string =>
  ['ObjectMapperCustomizer', 'ContextResolver']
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

export const noteJackson = onceAround((tracer, file): void => {
  const { program } = tracer
  const said = settings.flatMap((name) => settingNamed(program, name, file) ?? [])[0]
  const code = customizing(program, file)
  if (said === 'true' || (said === undefined && turnsOn.test(code)))
    schemasOf(tracer).habits.instead = asNumbers(inMilliseconds.test(code) ? int64 : number)
})
