/*
 * Describes what methods of controller classes take and answer, from their decorators, their
 * declared types and what following them shows. `argumentFor` turns a parameter into a value and
 * records on the contract which part of the request it reads; `followMethod` calls the method with
 * such values and derives the replies. Uploaded files take a longer path: `takesFiles` notes the
 * field names on an interceptor, `argumentFor` reads them from there, and `joinFiles` merges them
 * with the typed fields of the form. So `joinFiles` has to run after the parameters have been
 * read.
 */
import { isRecord, recordOf } from '../../../base/record'
import type { FunctionCode, Mark, Parameter, Type } from '../../code'
import { notNull } from '../../program/filled'
import type { Call, Native } from '../../program/natives'
import { isVague, saysPartly } from '../../program/vague'
import {
  allOf,
  type Located,
  type Module,
  membersOf,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  unknown,
  unset,
  type Value,
} from '../../program/values'
import { binary } from '../../types/basics'
import { askedIn, sentFor } from '../../types/given'
import { schemasOf } from '../../types/schemas'
import { answerWith } from '../answered-value'
import type { Marks } from '../marks'
import { replyToErrors } from '../replies'
import type { Reading } from '../routes'
import { paramDecorator } from './nest-metadata'

// Methods of classes that answer requests, with what decorators say of their parameters.

/** What it gives back is its answer, unless it has written one before. */
export function followMethod(
  reading: Reading,
  method: Located<'function'>,
  args: Value[],
  {
    status,
    isStream = false,
    givesBoth = false,
  }: { status: string; isStream?: boolean; givesBoth?: boolean },
): void {
  // Replies that the method wrote itself come first. Only when there are none does the declared
  // type or the traced value count, in that order; when there are some, what is returned matters
  // only with `givesBoth`.
  const { tracer, contract } = reading
  const { code } = method
  const { module } = method.scope
  // Emptied before the call, so that errors from code followed earlier don't count for this
  // method.
  tracer.thrown = []
  // Where nothing was found, nothing is sent.
  const value = notNull(tracer.call(method, args, module))
  contract.isFollowed = true
  contract.endStatus()
  const returns = code.returns && { type: code.returns, module }
  // The traced value beats the declared type where it says more: an object whose type tells only a
  // part, or rows of a query.
  const isExact = (value.is === 'object' && saysPartly(code.returns ?? { is: 'unknown' })) || isRow(value)
  // Unwrapped first, so that `Promise<User>` is judged as `User`. A vague type says nothing and
  // leaves the word to the value.
  const isSaid = returns && !isVague(unwrap(returns.type)) && !isExact
  // An empty body can't have written anything, even if it takes the response; it still gets a
  // reply below.
  const isIdle = code.body.length === 0
  // Whoever takes the response writes the answer, though perhaps where nobody can read it.
  const isWritten = !isIdle && !givesBoth && args.some(isResponse)
  if (contract.replies.length === 0) {
    if (isStream) contract.reply({ status, value, mediaType: 'text/event-stream' })
    else if (isSaid) contract.reply({ status, typed: returns })
    else if (returns && /"void"/.test(JSON.stringify(returns.type))) {
      // The search runs over the whole type as text, so `Promise<void>` is found as well as
      // `void`.
      if (!isWritten) contract.reply({ status })
    } else for (const one of allOf(value)) answerWith(contract, status)(one)
    // Things of packages are answers, too: `@prisma/client.User`.
    const isThing = allOf(value).some((one) => one.is === 'outside' && one.path !== 'void')
    // Last resort when nothing above led to a reply. A body with code whose result is `unknown`
    // gets none here, since a bare status would claim that nothing is sent.
    if (contract.replies.length === 0 && !isWritten && (isIdle || value.is !== 'unknown'))
      contract.reply(isThing ? { status, value } : { status })
  } else if (givesBoth) {
    // The method has set something on the response and also returns a value, so both are brought
    // together.
    contract.mediaType = undefined
    // `response.status(206)` is for what is given back.
    const bare = contract.replies.filter((one) => !one.value && !one.typed && !one.schema && !one.mediaType)
    // Leaves out returned `null` and the response itself, which add nothing to what is already
    // written.
    const given = allOf(value).filter((one) => !isAnsweredBefore(one))
    // Bare replies go only if a value takes their place. With `response.status(206)` and a
    // returned user, the bare 206 is removed and added again with the user as its value. Without
    // any bare reply, the value gets the default `status`.
    if (given.length > 0)
      contract.replies.splice(0, Infinity, ...contract.replies.filter((one) => !bare.includes(one)))
    for (const one of given)
      for (const said of bare.length > 0 ? bare.map((reply) => reply.status) : [status])
        contract.reply({ status: said, value: one })
  }
  replyToErrors(reading)
}

const isResponse = (value: Value): boolean => value.is === 'outside' && value.path === 'express.Response'

/** `return response.json(user)`, or nothing at all */
const isAnsweredBefore = (value: Value): boolean =>
  (value.is === 'constant' && value.value === null) || isResponse(value)

/** Of rows, a query says more than their type. */
const isRow = (value: Value): boolean => {
  // The first item stands for the whole list.
  const one = value.is === 'list' ? oneOf(value.items[0]) : value
  return one.is === 'instance' ? one.row !== undefined : one.is === 'shaped' && one.isTyped === true
}

/**
 * Takes off one layer only, and leaves a `Promise` without a type argument as it is.
 */
const unwrap = (type: NonNullable<FunctionCode['returns']>): NonNullable<FunctionCode['returns']> =>
  type.is === 'named' && /^(?:Promise|Observable)$/.test(type.name) && type.of[0] ? type.of[0] : type

const isNumber = (type: Type): boolean => type.is === 'named' && type.name === 'number'

/** `const Lang = createParamDecorator((data, context) => context.switchToHttp().getRequest().headers['x-lang'])` */
function ownArgument({ tracer }: Reading, marks: Marks, mark: Mark, module: Module): Value {
  // Only a name without dots can be looked up in the module. It must lead to something made by
  // `createParamDecorator`, whose first argument is the function to call.
  const maker = /^\w+$/.test(mark.name) ? oneOf(tracer.names.find(module, mark.name, 'value')) : unknown
  if (maker.is !== 'outside' || maker.path !== paramDecorator) return unknown
  // The function gets what stands in the decorator's brackets, or `unset` for empty ones, and then
  // the context.
  const given = [marks.value(mark) ?? unset, outside(executionContext)]
  const found = oneOf(tracer.call(maker.args?.[0] ?? unknown, given, module))
  // Only a part of the request is of use as an argument; a computed result is dropped.
  return found.is === 'input' ? found : unknown
}

export const executionContext = 'nest.ExecutionContext'

/** Files stand beside the fields of a form that a type describes. */
export function joinFiles({ tracer, contract }: Reading): void {
  const { body } = contract
  // Files are recognised by their schema, wherever `binary` stands in it, so a list of files
  // counts too.
  const hasFile = [...body.members.values()].some(({ schema }) =>
    /"binary"/.test(JSON.stringify(schema ?? {})),
  )
  if (!hasFile) return
  contract.bodyTypes.delete('application/json')
  if (!body.typed) return
  const schemas = schemasOf(tracer)
  const schema = schemas.resolved(schemas.ofType(body.typed))
  // Without named properties there is nothing to merge, and the type stays in place.
  if (!isRecord(schema.properties)) return
  // From here on the members describe the body, one for each property. If the type has `title` and
  // `avatar` and an interceptor reads `avatar`, then `title` takes its schema from the type, while
  // `avatar` stays a file.
  body.typed = undefined
  const asked = askedIn(schema)
  for (const [name, one] of Object.entries(schema.properties)) {
    const isFile = /"binary"/.test(JSON.stringify(body.members.get(name)?.schema ?? {}))
    const member = body.get(name)
    if (!isFile) member.schema = sentFor(recordOf(one))
    // What was settled earlier, such as by a `ParseFilePipe`, wins over the type.
    member.required ??= asked.includes(name)
  }
}

export function argumentFor(
  reading: Reading,
  marks: Marks,
  parameter: Parameter,
  { code, scope: { module } }: Located<'function'>,
): Value {
  const { contract } = reading
  // The first decorator with a plain name counts. Because of `\w+` that includes custom ones,
  // which end up in `ownArgument`.
  const [mark] = parameter.marks.filter(({ name }) =>
    /^(?:Param|Query|Body|Headers|Req|Request|Res|Response|Upload\w+|Ip|Session|HostParam|\w+)$/.test(name),
  )
  const typed = parameter.type && { type: parameter.type, module }
  // `@Body('')` is all of it.
  const name = marks.text(mark) || undefined
  // Searched as text, so a pipe is found by its name however deep it stands in the arguments.
  const pipes = JSON.stringify(mark?.args ?? [])
  // Without a name, the whole part is meant and takes the parameter's type; with one, only that
  // entry is described.
  const part = (input: Call['tracer']['contract']['query']): Value => {
    const one = name === undefined ? input : input.get(name)
    if (name !== undefined) {
      // Such a pipe refuses what isn't there, whatever the type says.
      const isParsed = /"Parse(?:Int|Float|Bool|Array|UUID|Enum|Date)Pipe/.test(pipes)
      // With `DefaultValuePipe` and `ParseIntPipe` on `page`, the parsing alone would make it
      // required, but the default makes it optional again.
      one.required = (isParsed || !parameter.optional) && !/DefaultValuePipe|"optional"/.test(pipes)
      // Pipes come before the type, because they say more: `page: number` with `ParseIntPipe` is
      // an integer, without it just a number. A `string` needs no note.
      if (/ParseIntPipe/.test(pipes)) one.becomes({ type: 'integer' })
      else if (/ParseUUIDPipe/.test(pipes)) one.schema = { type: 'string', format: 'uuid' }
      else if (/ParseBoolPipe/.test(pipes)) one.becomes({ type: 'boolean' })
      else if (/ParseFloatPipe/.test(pipes)) one.becomes({ type: 'number' })
      else if (/ParseArrayPipe/.test(pipes))
        one.schema = { type: 'array', items: { type: /"Number"/.test(pipes) ? 'number' : 'string' } }
      else if (typed && !(typed.type.is === 'named' && typed.type.name === 'string')) {
        if (isNumber(typed.type)) one.becomes({ type: 'number' })
        else if (!isVague(typed.type)) one.typed ??= typed
      }
    } else if (typed && !isVague(typed.type)) one.typed ??= typed
    return { is: 'input', input: one }
  }
  switch (mark?.name) {
    case 'Param':
      return part(contract.path)
    case 'Query':
      return part(contract.query)
    case 'Headers':
      return part(contract.header)
    case 'Body':
      return part(contract.bodyAs('application/json'))
    case 'UploadedFile':
    case 'UploadedFiles': {
      // The interceptors that read uploaded files name their fields.
      const takers = marks.all(code, 'UseInterceptors').flatMap((one) => allOf(marks.value(one)))
      const said = takers.flatMap((one) => (one.is === 'outside' ? [one.data as Files | undefined] : []))
      const { names, isList } = said.find(Boolean) ?? { names: ['file'], isList: false }
      contract.bodyTypes.delete('application/json')
      const body = contract.bodyAs('multipart/form-data')
      const schema = isList ? { type: 'array', items: binary } : binary
      const checks = JSON.stringify(mark.args)
      // The pipe makes a file required unless its options mention `fileIsRequired`. Otherwise this
      // is left open, for `joinFiles` to settle by the type.
      const isNeeded = /"ParseFilePipe/.test(checks) && !checks.includes('fileIsRequired')
      // `AnyFilesInterceptor()`
      if (names.length === 0 && body.members.size === 0)
        body.schema = { type: 'object', additionalProperties: binary }
      for (const one of names) {
        // One parameter may stand for several fields, and each of them gets the schema.
        body.get(one).schema = schema
        if (isNeeded) body.get(one).required ??= true
      }
      return shaped(schema)
    }
    case 'Req':
    case 'Request':
      return outside('express.Request')
    case 'Res':
    case 'Response':
      return outside('express.Response')
    default:
      return mark ? ownArgument(reading, marks, mark, module) : unknown
  }
}

/**
 * Passed from `takesFiles` to `argumentFor`. Empty `names` stand for any field; `isList` says that
 * a field takes several files.
 */
interface Files {
  names: string[]
  isList: boolean
}

/** `FileInterceptor('avatar')` and its like. */
export const takesFiles =
  (isList: boolean): Native =>
  ({ args }) => {
    // `[{ name: 'avatar' }, { name: 'cover' }]` gives both names, a plain `'avatar'` just that
    // one. What isn't plain text is left out, so a call without arguments gives an empty list.
    const [first] = args
    const names = first?.is === 'list' ? first.items.map((one) => membersOf(one).get('name')) : [first]
    const known = names.flatMap((one) => plainTextOf(one) ?? [])
    return outside('nest.files', { data: { names: known, isList } satisfies Files })
  }
