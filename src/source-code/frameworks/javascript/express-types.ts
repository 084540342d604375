import { type JsonObject, listOf, recordOf } from '../../../base/record'
import type { Tracing } from '../../program/natives'
import { type Input, oneOf, type Typed, unknown, type Value } from '../../program/values'
import { askedIn } from '../../types/given'
import { isEmpty } from '../../types/left-open'
import { schemasOf } from '../../types/schemas'
import { fill } from '../documented-answers'
import { wrappedIn } from '../handler-code'
import type { Reading } from '../routes'

// What the types of a handler's parameters say of requests and answers.

/** `(req: Request<Params, Answer, Body, Query>, res)`, `router.put<Params, Answer, Body>('/', …)` */
export function noteTypes({ contract, tracer }: Reading, handler: Value, types: readonly Typed[]): void {
  const own = typesOf(tracer, handler, 0, 'Request')
  const typed = own.length > 0 ? own : types
  const schemas = schemasOf(tracer)
  const isSaid = (index: number) => {
    const schema = typed[index] && schemas.ofType(typed[index])
    return schema !== undefined && !isEmpty(schema) && schema.type !== 'null'
  }
  if (isSaid(2)) contract.body.typed ??= typed[2]
  if (isSaid(3)) contract.query.typed ??= typed[3]
}

/** A query with all that its type names: its parameters may be left out where the code has something else for them. */
export function tellMembers({ tracer }: Reading, input: Input, typed: Typed | undefined): void {
  if (!typed) return
  const schemas = schemasOf(tracer)
  const said = schemas.resolved(schemas.ofType(typed))
  input.isWhole ||= said.properties !== undefined
  for (const [name, schema] of Object.entries(recordOf(said.properties))) {
    const member = input.get(name)
    if (!member.isSaid) member.schema = recordOf(schema)
    member.required ??= askedIn(said).includes(name)
  }
}

/** What a parameter of a handler says of Express' own type, also through one of the program's. */
export function typesOf(tracer: Tracing, handler: Value, index: number, name: string): Typed[] {
  const given = oneOf(handler)
  // `catchErrors(async (req: Request<Params, Answer, Body>, res) => …)`
  const isBare = given.is === 'function' && given.code.parameters[index]?.type === undefined
  const one = isBare ? wrappedIn(given) : given
  const type = one.is === 'function' ? one.code.parameters[index]?.type : undefined
  const within = (typed: Typed, depth: number): Typed[] => {
    if (typed.type.is === 'named' && typed.type.name.split('.').at(-1) === name)
      return typed.type.of.map((of) => ({ ...typed, type: of }))
    if (depth > 3) return []
    const meaning = tracer.meanings.of(typed)
    const [parts, around] =
      meaning.is === 'defined'
        ? [meaning.code.bases, { module: meaning.module, bound: meaning.bound }]
        : meaning.is === 'form' && meaning.type.is === 'all'
          ? [meaning.type.of, meaning.typed]
          : [[], typed]
    for (const part of parts) {
      const found = within({ ...around, type: part }, depth + 1)
      if (found.length > 0) return found
    }
    return []
  }
  return one.is === 'function' && type ? within({ type, module: one.scope.module }, 0) : []
}

/** `(req, res: Response<{ books: Book[] } | { message: string }>)` says what the code leaves open. */
export function noteAnswerType({ contract, tracer, route }: Reading): void {
  const [typed] = typesOf(tracer, route.handlers.at(-1) ?? unknown, 1, 'Response')
  if (!typed) return
  const schemas = schemasOf(tracer)
  const said = schemas.resolved(schemas.ofType(typed))
  const namesIn = (one: JsonObject) =>
    Object.keys(recordOf(schemas.resolved(one).properties))
      .sort()
      .join()
  const kinds = listOf(said.anyOf ?? said.oneOf ?? [said]).map(recordOf)
  // `Receipt | { error: string }`, where nothing says what a receipt is
  if (typed.type.is === 'either' && typed.type.of.length > kinds.length) return
  for (const reply of contract.replies) {
    if (!reply.status.startsWith('2') || reply.mediaType !== 'application/json') continue
    const answered = namesIn(schemas.ofValue(reply.value))
    // Of several kinds, the one that has what is answered here, and no more.
    const fitting = kinds.filter((one) => !answered || namesIn(one) === answered)
    if (fitting.length === 1) fill(reply, schemas, fitting[0])
  }
}
