import { type JsonObject, listOf, recordOf } from '../../../base/record'
import type { Mark } from '../../code'
import type { SignIn } from '../../program/contract'
import { folderOf, joined } from '../../program/links/paths'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { signInBy } from '../../sign-in/sign-ins'
import { orNull } from '../../types/combined'
import { schemasOf } from '../../types/schemas'
import type { DocumentedAnswer } from '../documented-answers'
import { documentAt } from './documents'

// What an OpenAPI document promises of the methods that a build makes interfaces for.

/** A part of a document, and the file that it stands in. */
export interface Placed {
  file: string
  value: JsonObject
}

/** A chain of references that leads nowhere has an end. */
const mostSteps = 10

const partOf = (document: JsonObject, pointer: string): JsonObject =>
  pointer
    .split('/')
    .filter(Boolean)
    .reduce((one, key) => recordOf(one[key.replaceAll('~1', '/').replaceAll('~0', '~')]), document)

interface Target extends Placed {
  key: string
  name: string
}

function targetOf(tracer: Tracing, { file, value }: Placed): Target | undefined {
  if (typeof value.$ref !== 'string') return undefined
  const [path = '', pointer = ''] = value.$ref.split('#')
  const other = path ? joined(folderOf(file), path) : file
  if (!other) return undefined
  const name = pointer.split('/').at(-1) || other.slice(other.lastIndexOf('/') + 1).replace(/\.\w+$/, '')
  return { file: other, value: partOf(documentAt(tracer, other), pointer), key: `${other}#${pointer}`, name }
}

/** `{ $ref: './paths/users.yaml' }` */
export function resolved(tracer: Tracing, placed: Placed): Placed {
  let found = placed
  for (let step = 0; step < mostSteps; step++) {
    const target = targetOf(tracer, found)
    if (!target) return found
    found = target
  }
  return found
}

const typeName = (words: string) =>
  words
    .split(/[^\p{L}\d]+/u)
    .map((one) => one.charAt(0).toUpperCase() + one.slice(1))
    .join('')

/** The components that parts of documents have become. */
const written = once((): Map<string, JsonObject> => new Map())

function schemaOf(tracer: Tracing, placed: Placed): JsonObject {
  const target = targetOf(tracer, placed)
  if (target) {
    const known = written(tracer).get(target.key)
    if (known) return known
    return schemasOf(tracer).declared(
      typeName(target.name),
      (reference) => void written(tracer).set(target.key, reference),
      () => schemaOf(tracer, target),
    )
  }
  const { file, value } = placed
  const inner = (one: unknown) => schemaOf(tracer, { file, value: recordOf(one) })
  const { nullable, discriminator: _, xml: __, ...rest } = value
  const schema = Object.fromEntries(
    Object.entries(rest).map(([name, one]): [string, unknown] => {
      if (name === 'properties')
        return [
          name,
          Object.fromEntries(Object.entries(recordOf(one)).map(([key, part]) => [key, inner(part)])),
        ]
      if (/^(?:allOf|anyOf|oneOf)$/.test(name)) return [name, listOf(one).map(inner)]
      const isPart = name === 'items' || name === 'not' || (name === 'additionalProperties' && one !== true)
      return [name, isPart && typeof one !== 'boolean' ? inner(one) : one]
    }),
  )
  return nullable === true ? orNull(schema) : schema
}

/**
 * The build makes a type of each schema, too: `DocumentType` is nowhere else.
 * @param documents the files of these, and what the names of types end with that are made of them
 */
export function noteModels(tracer: Tracing, documents: ReadonlyMap<string, string>): void {
  const found = new Map<string, Placed | undefined>()
  for (const [file, ending] of documents) {
    const { components, definitions } = documentAt(tracer, file)
    const [place, schemas] = definitions
      ? ['definitions', recordOf(definitions)]
      : ['components/schemas', recordOf(recordOf(components).schemas)]
    for (const name of Object.keys(schemas)) {
      const type = typeName(name) + ending
      // Several documents may have one of that name, and say other things of it.
      found.set(type, found.has(type) ? undefined : { file, value: { $ref: `#/${place}/${name}` } })
    }
  }
  schemasOf(tracer).made = (name) => {
    const placed = found.get(name)
    return placed && schemaOf(tracer, placed)
  }
}

/** An operation of a document, and how it says that people sign in for it. */
export interface PromisedOperation extends Placed {
  signIns: readonly SignIn[]
}

/** Whoever fetches a token has none yet, even if the document asks for one everywhere. */
const givesTokens = /\/oauth2?\/(?:v\d+\/)?tokens?$/

/** The ways to sign in that a document names for an operation; none if one may go without, or needs two at once. */
export function signInsIn(tracer: Tracing, file: string, path: string, operation: JsonObject): SignIn[] {
  const document = documentAt(tracer, file)
  const schemes = recordOf(recordOf(document.components).securitySchemes ?? document.securityDefinitions)
  const all = listOf(operation.security ?? document.security).map((one) => Object.keys(recordOf(one)))
  if (givesTokens.test(path) || all.some((names) => names.length !== 1)) return []
  return all.flatMap(([name = '']) => signInAs(recordOf(schemes[name])) ?? [])
}

function signInAs({ type, scheme, in: place, name }: JsonObject): SignIn | undefined {
  if (type === 'apiKey') return { name: 'apiKey', scheme: { type, in: place, name } }
  if (type === 'basic' || /^basic$/i.test(String(scheme))) return signInBy('basicAuth')
  return type ? signInBy('bearerAuth') : undefined
}

const promises = new WeakMap<Mark, PromisedOperation>()

/** Notes which operation of a document a method answers; its annotation stands for it. */
export function notePromise(marks: readonly Mark[], operation: PromisedOperation): readonly Mark[] {
  for (const mark of marks) promises.set(mark, operation)
  return marks
}

/** The operation that a method answers, if the build makes its interface from a document. */
export const promisedBy = (marks: readonly Mark[]): PromisedOperation | undefined =>
  marks.map((mark) => promises.get(mark)).find(Boolean)

const contentOf = (tracer: Tracing, { file, value }: Placed): JsonObject | undefined => {
  const content = recordOf(value.content)
  const media = content['application/json'] ?? Object.values(content)[0] ?? value
  const { schema } = recordOf(media)
  return schema === undefined ? undefined : schemaOf(tracer, { file, value: recordOf(schema) })
}

export function promisedIn(
  tracer: Tracing,
  marks: readonly Mark[],
): { answers: DocumentedAnswer[]; body?: JsonObject | undefined } | undefined {
  const operation = promisedBy(marks)
  if (!operation) return undefined
  const { file, value } = operation
  const answers = Object.entries(recordOf(value.responses)).map(([status, one]): DocumentedAnswer => {
    const response = resolved(tracer, { file, value: recordOf(one) })
    const { description } = response.value
    return {
      status,
      ...(typeof description === 'string' && { description }),
      schema: contentOf(tracer, response),
    }
  })
  const body = value.requestBody
    ? contentOf(tracer, resolved(tracer, { file, value: recordOf(value.requestBody) }))
    : undefined
  return { answers, body }
}
