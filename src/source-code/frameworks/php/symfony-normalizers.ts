import type { JsonObject } from '../../../base/record'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { string } from '../../types/basics'
import { isEmpty } from '../../types/left-open'
import { schemasOf } from '../../types/schemas'

// Types of packages that a serializer of Symfony writes in a way of its own.

/** What `normalize(): float` gives for each type that `supportsNormalization()` looks for. */
const normalized = once((tracer: Tracing): Map<string, JsonObject> => {
  const { program } = tracer
  const found = new Map<string, JsonObject>()
  for (const path of program.paths) {
    const module = path.endsWith('Normalizer.php') ? program.module(path) : undefined
    for (const { code } of module?.types.values() ?? []) {
      const type = code.methods.find(({ name }) => name === 'normalize')?.returns
      const schema = type ? schemasOf(tracer).ofType({ type, module: module! }) : {}
      const source = program.excerpt(path, code.line, code.lastLine)
      if (isEmpty(schema)) continue
      for (const [, name] of source.matchAll(/\binstanceof\s+\\?(?:\w+\\)*(\w+)/g)) found.set(name!, schema)
    }
  }
  return found
})

/** `BigNumber` stands for all of its kinds; without a normalizer, they are texts. */
const ofNumber = (name: string) => (tracer: Tracing) =>
  normalized(tracer).get(name) ?? normalized(tracer).get('BigNumber') ?? string

export const normalizedTypes: Record<string, (tracer: Tracing) => JsonObject> = Object.fromEntries(
  ['BigNumber', 'BigDecimal', 'BigInteger', 'BigRational'].map((name) => [name, ofNumber(name)]),
)
