import { DEFAULT_SCHEMA, load, Type } from 'js-yaml'
import { type JsonObject, recordOf } from '../base/record'

/** `!php/const App\\User::NAME`, `!GetAtt Cars.Arn`: what stands behind a tag is taken as it is. */
const schema = DEFAULT_SCHEMA.extend(
  (['scalar', 'sequence', 'mapping'] as const).map(
    (kind) => new Type('!', { kind, multi: true, construct: (said: unknown) => said }),
  ),
)

const mostParts = 1_000_000

/** With all that aliases repeat: a few lines may hold billions, or themselves. */
function partsOf(value: unknown, known = new Map<unknown, number>()): number {
  if (typeof value !== 'object' || value === null) return 1
  const before = known.get(value)
  if (before !== undefined) return before
  known.set(value, Number.POSITIVE_INFINITY)
  const parts = Object.values(value).reduce<number>((sum, one) => sum + partsOf(one, known), 1)
  known.set(value, parts)
  return parts
}

/** What a file of YAML says; undefined for one that can't be parsed. */
export function taggedYaml(text: string): JsonObject | undefined {
  try {
    const said = load(text, { schema })
    return partsOf(said) > mostParts ? undefined : recordOf(said)
  } catch {
    return undefined
  }
}
