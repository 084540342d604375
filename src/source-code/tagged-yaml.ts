import { DEFAULT_SCHEMA, load, Type } from 'js-yaml'
import { type JsonObject, recordOf } from '../base/record'

/** `!php/const App\\User::NAME`, `!GetAtt Cars.Arn`: what stands behind a tag is taken as it is. */
const schema = DEFAULT_SCHEMA.extend(
  (['scalar', 'sequence', 'mapping'] as const).map(
    (kind) => new Type('!', { kind, multi: true, construct: (said: unknown) => said }),
  ),
)

/** What a file of YAML says; undefined for one that can't be parsed. */
export function taggedYaml(text: string): JsonObject | undefined {
  try {
    return recordOf(load(text, { schema }))
  } catch {
    return undefined
  }
}
