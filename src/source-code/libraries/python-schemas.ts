/*
 * Learns the shape of data from the `jsonschema` schema it is checked by. `check` reads the schema
 * as plain data, has `inlined` put local definitions where they are referred to, and passes the
 * result to `checked` along with the data. A validator object keeps its schema in `data`, where
 * its later `validate`, `iter_errors` or `is_valid` finds it.
 */
import { isRecord, type JsonObject } from '../../base/record'
import { type Knowledge, methodsOf, type Native } from '../program/natives'
import { checked } from '../program/shape'
import { outside, type Value } from '../program/values'
import { each } from '../types/basics'
import { plainValue } from './written-schemas'

// `jsonschema` checks data by schemas that are written out as such.

const validator = 'jsonschema.Validator'
const deepest = 20

/** The schema alone, with what it has defined in its own places where it is used. */
function inlined(value: unknown, whole: JsonObject, depth = 0): unknown {
  // A definition that refers to itself would unfold without end; beyond depth 20 it becomes `{}`,
  // which allows anything.
  if (depth > deepest) return {}
  if (Array.isArray(value)) return value.map((one) => inlined(one, whole, depth + 1))
  if (!isRecord(value)) return value
  // `#/$defs/Pet` gives the place `$defs` and the name `Pet`. Other references do not match and
  // stay as written.
  const [, place, name] = /^#\/(definitions|\$defs)\/([^/]+)$/.exec(String(value.$ref)) ?? []
  const home = place ? whole[place] : undefined
  if (isRecord(home) && isRecord(home[name!])) return inlined(home[name!], whole, depth + 1)
  // Definitions go at the root alone, since `whole` still has them for look-ups; deeper down, `id`
  // may be a property's name.
  return Object.fromEntries(
    Object.entries(value).flatMap(([key, one]) =>
      /^(?:\$schema|\$id|id|definitions|\$defs)$/.test(key) && depth === 0
        ? []
        : // What only the running program knows may be anything.
          [[key, one === undefined ? {} : inlined(one, whole, depth + 1)]],
    ),
  )
}

function check(data: Value | undefined, schema: Value | undefined): Value | undefined {
  const said = plainValue(schema)
  return isRecord(said) && Object.keys(said).length > 0
    ? checked(data, inlined(said, said) as JsonObject)
    : undefined
}

const made: Native = ({ args, named }) => outside(validator, { data: args[0] ?? named.get('schema') })

export const pythonSchemas: Knowledge = {
  calls: {
    'jsonschema.validate': ({ args, named }) =>
      check(args[0] ?? named.get('instance'), args[1] ?? named.get('schema')),
    ...each(
      'Draft3 Draft4 Draft6 Draft7 Draft201909 Draft202012'
        .split(' ')
        .map((name) => `jsonschema.${name}Validator`)
        .join(' '),
      made,
    ),
    ...methodsOf(
      [validator],
      each('validate iter_errors is_valid', (({ self, args }) =>
        check(args[0], self?.is === 'outside' ? (self.data as Value) : undefined)) as Native),
    ),
  },
}
