import type { Knowledge, Native } from '../../program/natives'
import { each } from '../../types/basics'
import { choicesAsText } from '../../types/csharp'
import { schemasOf } from '../../types/schemas'

/** `.AddJsonOptions(options => …)` says how the program writes all that it answers. */
export const noteJson: Native = ({ tracer, args: [configure], self }) => {
  if (configure?.is !== 'function') return self
  const { code, scope } = configure
  const source = tracer.program.excerpt(scope.module.path, code.line, code.lastLine)
  const choices = choicesAsText(source)
  const spelling = spellingIn(source)
  const { habits } = schemasOf(tracer)
  if (choices !== undefined) habits.choices = choices
  if (spelling !== undefined) habits.spelling = spelling
  return self
}

function spellingIn(source: string): string | undefined {
  // Whoever takes the usual policy away has all names as they stand in the code.
  if (/\bPropertyNamingPolicy\s*=\s*null\b|new DefaultContractResolver\(\)\s*[;,)]/.test(source)) return ''
  const [, how] = /\bPropertyNamingPolicy\s*=\s*JsonNamingPolicy\.(Snake|Kebab)CaseLower\b/.exec(source) ?? []
  if (how) return `${how.toLowerCase()}${how === 'Snake' ? '_' : '-'}case`
  return /\bSnakeCaseNamingStrategy\b/.test(source) ? 'snake_case' : undefined
}

export const json: Knowledge['calls'] = each(
  'any.AddJsonOptions any.AddNewtonsoftJson any.ConfigureHttpJsonOptions',
  noteJson,
)
