/*
 * Reads what annotations on a Java method say about its parameters, body and answers. Two results
 * leave by different ways: inputs are written straight into the contract of the reading, while
 * answers and body are returned to the caller. Nested annotations are unwrapped from argument
 * expressions into marks again, so one set of look-ups serves every depth.
 */
import type { JsonObject } from '../../../base/record'
import type { Expression, FunctionCode, Mark } from '../../code'
import type { Tracing } from '../../program/natives'
import { oneOf, plainTextOf } from '../../program/values'
import { plain } from '../../types/basics'
import { schemasOf } from '../../types/schemas'
import type { DocumentedAnswer } from '../documented-answers'
import type { Marks } from '../marks'
import type { Reading } from '../routes'
import { statusOf } from '../status'
import { withMeanings } from './marks'
import { mediaTypeIn } from './media-types'

// What annotations for generators of documents say of a method.

export interface Documented {
  answers: readonly DocumentedAnswer[]
  /**
   * Left undefined where no annotation describes a body, names no class for it, or names
   * `Void.class`.
   */
  body?: JsonObject | undefined
}

export function documentedBy(reading: Reading, marks: Marks, code: FunctionCode): Documented {
  // Parameters go first: the step after it only marks inputs that the contract already has, so a
  // query parameter added here can still become required.
  noteParameters(reading, marks, code)
  noteNeeds(reading, marks, code)
  const [about] = [...marks.all(code, 'RequestBody'), ...within(marks, code, 'requestBody')]
  return {
    answers: answersIn(reading, marks, code),
    body: about && contentOf(reading.tracer, marks, about),
  }
}

/** `@Parameter(name = "page", in = ParameterIn.QUERY)`: the code may read it far from here. */
function noteParameters({ tracer, contract, route }: Reading, marks: Marks, code: FunctionCode): void {
  const all = withMeanings(tracer, route.module, code.marks)
  const within = all.filter(({ name }) => /^Api(?:ImplicitParams|Parameters)$|^Parameters$/.test(name))
  const said = [...all, ...within.flatMap(({ args }) => args.flatMap(marksIn))]
  for (const mark of said) {
    if (!/^(?:Parameter|ApiImplicitParam)$/.test(mark.name)) continue
    // The place may be a constant such as `ParameterIn.QUERY` or a text such as "query". Searching
    // the expression as JSON for the quoted word finds both without evaluating it.
    const place = JSON.stringify(argumentNamed(mark, 'in') ?? argumentNamed(mark, 'paramType') ?? '')
    const name = marks.text(mark, 'name')
    // What the code itself showed of a query parameter stays: an annotation only adds names that
    // are missing.
    if (!name || !/"(?:QUERY|query)"/.test(place) || contract.query.members.has(name)) continue
    // `@ApiImplicitParam(name = "id", paramType = "query")` of an `id` in the path
    if (contract.path.members.has(name)) continue
    const [schema] = marksIn(argumentNamed(mark, 'schema'))
    const type = marks.text(schema, 'type') ?? marks.text(mark, 'dataType')
    // `int` and `long` become `integer` first. A type outside these four counts as not given.
    const known = /^(?:string|integer|number|boolean)$/.exec(
      type?.replace(/^(?:int|long)$/i, 'integer') ?? '',
    )
    // Without a known type the default decides: `defaultValue = "20"` makes an integer, while
    // "name" or no default at all makes a string.
    const isCount = /^\d+$/.test(marks.text(schema, 'defaultValue') ?? '')
    contract.query.get(name).schema = { type: known?.[0] ?? (isCount ? 'integer' : 'string') }
  }
}

/**
 * An omitted flag matches neither true nor false, so silence is never taken for an answer.
 */
const isFlag = (mark: Mark, name: RegExp, flag: boolean): boolean =>
  mark.args.some((one) => name.test(one.name ?? '') && plain(one.value) === flag)

/** `@Inputs(@Input(name = "host", isRequired = true))` tells what the code leaves open. */
function noteNeeds({ contract }: Reading, marks: Marks, code: FunctionCode): void {
  // A parameter whose own annotation says `required = false` outweighs documentation that calls it
  // required.
  const optional = code.parameters.filter((one) =>
    one.marks.some((mark) => isFlag(mark, /^required$/, false)),
  )
  for (const mark of markedWithin(code.marks)) {
    const name = marks.text(mark, 'name')
    if (!name || !isFlag(mark, /^(?:isR|r)equired$/, true) || optional.some((one) => one.name === name))
      continue
    for (const { members } of [contract.query, contract.body]) {
      const input = members.get(name)
      // `??=` fills only a gap: an input already marked false stays optional.
      if (input) input.required ??= true
    }
  }
}

/** Annotations, and those that they are given, however deep. */
const markedWithin = (marks: readonly Mark[]): Mark[] =>
  marks.flatMap((one) => [one, ...markedWithin(one.args.flatMap(marksIn))])

/** `content = @Content(schema = @Schema(implementation = Car.class))` */
function contentOf(tracer: Tracing, marks: Marks, mark: Mark): JsonObject | undefined {
  // Each look-up accepts undefined, so a missing level simply leaves the later ones empty and no
  // checks are needed between them.
  const [content] = marksIn(argumentNamed(mark, 'content'))
  const [schema] = marksIn(argumentNamed(content, 'schema'))
  const [items] = marksIn(argumentNamed(content, 'array'))
  const [item] = marksIn(argumentNamed(items, 'schema'))
  // The item schema of an array goes before a plain schema, and the older `response` is the last
  // resort.
  const one = marks.named(item ?? schema, 'implementation') ?? marks.named(mark, 'response')
  // Three spellings mean a list. `response = Car.class, responseContainer = "List"` ends as an
  // array whose items are the schema of `Car`.
  const isMany =
    item !== undefined ||
    // `@Schema(type = SchemaType.ARRAY, implementation = Car.class)`
    /"array"/i.test(JSON.stringify(argumentNamed(schema, 'type') ?? '')) ||
    /List|Set/.test(marks.text(mark, 'responseContainer') ?? '')
  const known = one && schemasOf(tracer).ofValue(oneOf(one))
  // `Void.class` says that there is no body.
  if (known?.type === 'null') return undefined
  return known && isMany ? { type: 'array', items: known } : known
}

/** `@Operation(responses = @ApiResponse(…))` */
const within = (marks: Marks, code: FunctionCode, name: string): Mark[] =>
  marks.all(code, 'Operation').flatMap((mark) => marksIn(argumentNamed(mark, name)))

/**
 * `@ApiResponse(responseCode = "201", content = @Content(schema = @Schema(implementation = Car.class)))`, and as it was
 * written before: `@ApiResponse(code = 201, response = Car.class)`.
 */
function answersIn({ tracer }: Reading, marks: Marks, code: FunctionCode): DocumentedAnswer[] {
  const all = marks.all(code, 'ApiResponses', 'APIResponses').flatMap(({ args }) => args.flatMap(marksIn))
  const said = [...marks.all(code, 'ApiResponse', 'APIResponse'), ...all, ...within(marks, code, 'responses')]
  return said.flatMap((mark) => {
    const status = statusOf(marks.named(mark, 'responseCode') ?? marks.named(mark, 'code'))
    // An answer without a readable status is dropped, even if it has a description or a schema.
    if (!status) return []
    const description = plainTextOf(marks.named(mark, 'description') ?? marks.named(mark, 'message'))
    const [content] = marksIn(argumentNamed(mark, 'content'))
    const mediaType = mediaTypeIn(marks.named(content, 'mediaType'))
    return [{ status, description, mediaType, schema: contentOf(tracer, marks, mark) }]
  })
}

const argumentNamed = (mark: Mark | undefined, name: string) => mark?.args.find((one) => one.name === name)

/** Annotations that another one is given, alone or in a list. */
function marksIn(argument: { value: Expression } | undefined): Mark[] {
  // A single annotation is treated as a list of one. In the expression tree a nested annotation is
  // a call to a bare name; other values, and a missing argument, yield nothing.
  const value = argument?.value
  const all = value?.is === 'list' ? value.items : [value]
  return all.flatMap((one) =>
    one?.is === 'call' && one.to.is === 'name' ? [{ name: one.to.name, args: one.args, line: one.line }] : [],
  )
}
