/*
 * Turns a parameter's schema into one random value. The schema is resolved, dereferenced and freed
 * of nullable, then a second, limited copy is derived from it. Values are drawn from the limited
 * copy but checked against the first, so both are needed until the end. Bad options and a false
 * schema are refused before the generator libraries are loaded.
 */
import type { JsonObject } from '../../../base/record'
import type { OpenApiDocument, Parameter } from '../../../openapi/document'
import { withNumericBounds } from '../../../openapi/schemas/numeric-bounds'
import { dereferenceSchema } from '../../../schema-designer/model/dereference-schema'
import { resolveParameterSchema } from '../../model/parameter-schema'
import { changeSchemas } from '../../model/schemas/map-schemas'
import { checkedOptions, type ParameterGeneratorOptions } from './generator-options'
import { schemaFits } from './schema-fits'
import { valueMaker } from './value-maker'
import { withinBudget } from './within-budget'

export interface ParameterGenerationInput {
  parameter: Parameter
  document?: OpenApiDocument
}

/** Null is nothing to fill a field with, though the schema may allow it. */
const wantingValue = ({ nullable, ...schema }: JsonObject): JsonObject => withNumericBounds(schema)

/** One plausible value that fits the parameter's schema. */
export async function generateParameterValue(
  { parameter, document }: ParameterGenerationInput,
  given: Partial<ParameterGeneratorOptions> = {},
): Promise<unknown> {
  const options = checkedOptions(given)
  const name = parameter.name ?? ''
  // Without a schema the name alone makes the text: "thing" gives "thing-value", an empty name
  // "parameter-value".
  const written = resolveParameterSchema(parameter, document)
  if (written === undefined) return `${name || 'parameter'}-value`
  // References are resolved first, so that nullable also disappears from the schemas they lead to.
  // Without a document they are looked up in the schema itself.
  const schema = changeSchemas(dereferenceSchema(written, document ?? written), wantingValue)
  if (schema === false) throw new Error('No value satisfies a false schema.')

  // Loaded on demand, so code that imports this module does not pay for both libraries before a
  // value is wanted.
  const [{ generateSync }, { faker }] = await Promise.all([
    import('json-schema-faker'),
    import('@faker-js/faker/locale/en'),
  ])
  // Seeding below takes given.seed, not options.seed: the latter falls back to a default fixed at
  // load, and each call would then repeat the same value. A generator handed in by the caller
  // keeps its own state.
  const fake = options.fakeDataGenerator ?? faker
  // Without a seed: as random as it gets.
  if (!options.fakeDataGenerator) fake.seed(given.seed)
  const makeValue = valueMaker(name, options, fake, generateSync)
  const limited = changeSchemas(schema, (each) => withinBudget(each, options.maxArrayItems))
  const value = makeValue(limited, 0)
  // The check uses the schema without the budgets, which narrow what is drawn but not what counts
  // as fitting.
  if (!options.strictSchemaValidation || schemaFits(schema, value)) return value
  throw new Error(
    'Unable to generate a value satisfying this schema. Provide an example or a custom generator.',
  )
}
