/*
 * Turns an entity into the JSON schemas of what a resource gives back and what it takes.
 * `resourceOf` starts from the entity's ordinary schema, looks up the field behind each property
 * and lets the marks of that field decide where the property goes, while `collectionOf` wraps a
 * finished item schema for a listing. Whether keys are shown depends on the program's own
 * configuration code, which is searched as text.
 */
import { type JsonObject, listOf, recordOf } from '../../../base/record'
import type { Field, Type } from '../../code'
import type { Tracing } from '../../program/natives'
import type { Typed } from '../../program/values'
import { isTestFile } from '../../test-files'
import { markOf } from '../../types/basics'
import { linked } from '../../types/java-pages'
import { schemasOf } from '../../types/schemas'
import { onceAround } from './modules'

// What Spring Data REST makes of entities: their keys stay away, and those with a repository of their own become links.

const relates = /^(?:(?:One|Many)To(?:One|Many)|DBRef|DocumentReference|Relationship)$/

/** `config.exposeIdsFor(Car.class)`, or for all that the store knows */
const exposed = onceAround(({ program }, _): string => {
  const saying = program.paths
    .filter((path) => /Config\w*\.java$|Rest\w*\.java$|Application\.java$/.test(path) && !isTestFile(path))
    .map((path) => program.excerpt(path, 1, Number.POSITIVE_INFINITY))
  // Takes what stands between the brackets of the first such call in each file:
  // `exposeIdsFor(Car.class, Shop.class);` gives `Car.class, Shop.class`. Without a call the
  // result is empty, which `hasKeyShown` takes as a no.
  return saying.flatMap((text) => /\bexposeIdsFor\(([\s\S]*?)\)\s*;/.exec(text)?.[1] ?? []).join('\n')
})

const hasKeyShown = (tracer: Tracing, file: string, entity: string): boolean => {
  const said = exposed(tracer, file)
  // A call that names no class, such as one that passes a computed array, holds for every entity.
  // Once classes are named, an entity has to be among them, and the word boundary keeps `Car` from
  // being found in `OldCar.class`.
  return said !== '' && (!/\w\.class\b/.test(said) || new RegExp(`\\b${entity}\\.class\\b`).test(said))
}

/** The fields of an entity, and of the classes that it builds on. */
function fieldsOf(tracer: Tracing, typed: Typed, depth = 0): readonly Field[] {
  const meaning = tracer.meanings.of(typed)
  // The limit ends the climb even where classes build on each other in a circle. Own fields come
  // before those of the bases, so a search by name finds the entity's own field first.
  if (meaning.is !== 'defined' || depth > 5) return []
  return [
    ...meaning.code.fields,
    ...tracer.meanings.bases(meaning).flatMap((base) => fieldsOf(tracer, base, depth + 1)),
  ]
}

/**
 * Follows the first type argument down to the innermost name: `List<Car>` gives `Car`, and so does
 * `Car` itself.
 */
const heldBy = (type: Type | undefined): string =>
  type?.is !== 'named' ? '' : type.of[0] ? heldBy(type.of[0]) : type.name

export interface Resource {
  written: JsonObject
  /** What a request brings: an association is the address of what it is about. */
  sent: JsonObject
  /** An entity without a repository is written within this one, in a way of its own. */
  isUnclear: boolean
}

/** @param served the entities that have an address */
export function resourceOf(tracer: Tracing, typed: Typed, served: ReadonlySet<string>): Resource {
  const name = typed.type.is === 'named' ? typed.type.name : ''
  const schemas = schemasOf(tracer)
  const { properties, required, ...rest } = schemas.resolved(schemas.ofType(typed))
  const fields = fieldsOf(tracer, typed)
  const isKept = hasKeyShown(tracer, typed.module.path, name)
  const written: JsonObject = {}
  const sent: JsonObject = {}
  let isUnclear = properties === undefined
  for (const [key, one] of Object.entries(recordOf(properties))) {
    const field = fields.find((each) => each.name === key)
    const isKey = field !== undefined && markOf(field, 'Id', 'EmbeddedId', 'MongoId') !== undefined
    const isVersion = field !== undefined && markOf(field, 'Version') !== undefined
    const isRelated = field?.marks.some((mark) => relates.test(mark.name)) === true
    if (isRelated && served.has(heldBy(field?.type))) {
      // `type` may be a single word or a list of them, so both are brought into one flat list
      // before `array` is looked for.
      const isMany = recordOf(one).type !== undefined && listOf([recordOf(one).type].flat()).includes('array')
      sent[key] = isMany
        ? { type: 'array', items: { type: 'string', format: 'uri' } }
        : { type: 'string', format: 'uri' }
      continue
    }
    // Stays true once it is set: a single association without an address makes the whole resource
    // unclear, though its property is still copied below.
    isUnclear ||= isRelated
    if ((!isKey || isKept) && !isVersion) written[key] = one
    if (!isKey && !isVersion) sent[key] = one
  }
  // Properties that were left out must not stay required, or the schema would demand a key that it
  // doesn't describe.
  const asked = (of: JsonObject) => listOf(required).filter((one) => Object.hasOwn(of, String(one)))
  const whole = (of: JsonObject): JsonObject => ({
    ...rest,
    type: 'object',
    properties: of,
    required: asked(of),
  })
  const links = recordOf(linked.properties)
  return {
    written: schemas.named(`${name}Resource`, {
      ...whole({ ...written, ...links }),
      required: [...asked(written), '_links'],
    }),
    sent: schemas.named(`${name}Content`, whole(sent)),
    isUnclear,
  }
}

/**
 * Has this name so that the shorthand `number` below gives the page's own property `number` this
 * schema, too.
 */
const number: JsonObject = { type: 'integer' }

/** `{ "_embedded": { "cars": […] }, "_links": {…}, "page": {…} }` */
export const collectionOf = (rel: string, item: JsonObject, hasPages: boolean): JsonObject => ({
  type: 'object',
  properties: {
    _embedded: { type: 'object', properties: { [rel]: { type: 'array', items: item } }, required: [rel] },
    ...recordOf(linked.properties),
    ...(hasPages && {
      page: {
        type: 'object',
        properties: { size: number, totalElements: number, totalPages: number, number },
        required: ['size', 'totalElements', 'totalPages', 'number'],
      },
    }),
  },
  required: ['_embedded', '_links', ...(hasPages ? ['page'] : [])],
})
