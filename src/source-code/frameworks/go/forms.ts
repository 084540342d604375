import { askedBeside } from '../../program/asked-beside'
import { type Contract, formType } from '../../program/contract'
import { fieldsIn } from '../../program/meanings'
import type { Call, Native } from '../../program/natives'
import {
  Input,
  list,
  oneOf,
  outside,
  plainTextOf,
  type Typed,
  unknown,
  type Value,
} from '../../program/values'
import { binary, markOf } from '../../types/basics'
import { goLimits, goName, neededBy } from '../../types/go'
import { schemasOf } from '../../types/schemas'
import { checkedLater } from './checked'

// What handlers of Go read of a request by name, and forms that they fill fields with.

const part =
  (name: 'query' | 'path' | 'header' | 'cookie') =>
  (_: Value, { contract }: Call['tracer']) => ({
    is: 'input' as const,
    input: contract[name],
  })

/** One part of a request, by its name. */
export const partNamed =
  (name: 'query' | 'path' | 'header' | 'cookie', at = 0): Native =>
  ({ tracer, args }) => {
    const called = plainTextOf(args[at])
    if (called !== undefined) {
      const input = tracer.contract[name].get(called)
      // `c.DefaultQuery("page", "1")`
      if (args.length > at + 1) input.required ??= false
      return { is: 'input', input }
    }
    if (name === 'path') tracer.contract.path.isPassedOn = true
    return unknown
  }

export const formValue: Native = ({ tracer, args }) => {
  const { contract } = tracer
  const name = plainTextOf(args[0])
  if (name === undefined) return unknown
  // Only these have forms: `ParseForm` reads no other bodies.
  const isMultipart = contract.bodyTypes.has('multipart/form-data')
  const form = isMultipart ? 'multipart/form-data' : 'application/x-www-form-urlencoded'
  const hasForm = /^(?:POST|PUT|PATCH)$/.test(contract.method)
  const input = (hasForm ? contract.bodyAs(form) : contract.query).get(name)
  // `c.DefaultPostForm("page", "1")`
  if (args.length > 1) input.required ??= false
  return { is: 'input', input }
}

export const takesForm = ({ method }: Contract) => /^(?:POST|PUT|PATCH)$/.test(method)

/** `r.Form` has what the address says, too: without a body that is all. */
export const form = (value: Value, tracer: Call['tracer']) => {
  const { contract } = tracer
  if (!takesForm(contract)) return part('query')(value, tracer)
  const isMultipart = contract.bodyTypes.has('multipart/form-data')
  const input = contract.bodyAs(isMultipart ? 'multipart/form-data' : formType)
  return { is: 'input' as const, input }
}

function fileSent({ tracer, args }: Call): Value[] {
  const { contract } = tracer
  const { typed } = contract.body
  // `type Upload struct{}`, which a helper fills for all handlers
  if (typed && fieldsIn(tracer.meanings.of(typed))?.length === 0) {
    contract.body.typed = undefined
    contract.bodyTypes.clear()
  }
  contract.bodyTypes.delete(formType)
  const input = contract.bodyAs('multipart/form-data').get(plainTextOf(args[0]) ?? 'file')
  input.schema = binary
  const error: Value = { is: 'unknown' }
  askedBeside(tracer).set(error, input)
  return [{ is: 'shaped', schema: binary }, error]
}

/** `header, err := c.FormFile("photo")` */
export const formFile: Native = (call) => list(fileSent(call))

/** `photo, header, err := r.FormFile("photo")` */
export const openFormFile: Native = (call) => list([{ is: 'shaped', schema: binary }, ...fileSent(call)])

export const wholeForm = 'multipart.Form'

/** `form, err := c.MultipartForm()` */
export const multipartForm: Native = ({ tracer: { contract } }) => {
  contract.bodyTypes.delete(formType)
  contract.bodyAs('multipart/form-data')
  return list([outside(wholeForm), unknown])
}

/** `form.File["photos"]`, `form.Value["title"]`: several may come by each name. */
export const partsOfForm =
  (items: typeof binary) =>
  (_: Value, { contract }: Call['tracer']) => {
    const { members } = contract.bodyAs('multipart/form-data')
    return { is: 'input' as const, input: new Input({ type: 'array', items }, members) }
  }

/** `schema.NewDecoder().Decode(&filter, r.URL.Query())` */
export const decodedForm: Native = (call) => {
  const [into, from] = call.args.map(oneOf)
  if (from?.is === 'input') bindFields(call, into, 'schema', from.input)
  return unknown
}

/** What a struct is filled with, field by field as its tags say. */
export function bindFields(
  call: Pick<Call, 'tracer'>,
  into: Value | undefined,
  tag: string,
  input: Input,
): void {
  const { tracer } = call
  const one = oneOf(into)
  const typed = one.is === 'instance' ? one.typed : one.is === 'object' ? one.type : undefined
  const schemas = schemasOf(tracer)
  const isTag = ({ name }: { name: string }) => name === tag
  const note = (of: Typed): void => {
    const meaning = tracer.meanings.of(of)
    // `struct { *Sort; More bool }`
    if (meaning.is === 'form' && meaning.type.is === 'all')
      for (const part of meaning.type.of)
        note({ type: part.is === 'nullable' ? part.of : part, module: of.module })
    const form = meaning.is === 'form' && meaning.type.is === 'object' ? meaning.type.fields : []
    const fields = meaning.is === 'defined' ? meaning.code.fields : form
    const module = meaning.is === 'defined' ? meaning.module : of.module
    if (meaning.is === 'defined') for (const base of tracer.meanings.bases(meaning)) note(base)
    for (const field of fields) {
      if (!field.marks.some(isTag) || !field.type) continue
      const called = goName(field, tag)
      if (!called) continue
      const type = field.type.is === 'nullable' ? field.type.of : field.type
      // The fields of a struct within it are sent by their own names: `form:"page[size]"`.
      if (type.is === 'object' && type.fields.some(({ marks }) => marks.some(isTag))) {
        note({ type, module })
        continue
      }
      const member = input.get(called.name)
      member.schema = { ...schemas.ofType({ type, module }), ...goLimits(field) }
      const by = neededBy(field)
      member.required = by !== undefined || called.rest.includes('required')
      if (by === 'validate') checkedLater(tracer).set(member, tracer.contract)
    }
  }
  if (typed) note(typed)
}

/** A struct that has names for the fields of a form, and none for JSON, is filled with a form. */
export function bindForm({ tracer }: Pick<Call, 'tracer'>, into: Value): boolean {
  const one = oneOf(into)
  const typed = one.is === 'instance' ? one.typed : one.is === 'object' ? one.type : undefined
  const fields = typed && (fieldsIn(tracer.meanings.of(typed)) ?? [])
  const isNamed = (tag: string) => fields?.some((field) => markOf(field, tag) && goName(field, tag))
  if (!isNamed('form') || isNamed('json')) return false
  const hasFile = /"multipart\.FileHeader"/.test(JSON.stringify(fields))
  bindFields({ tracer }, into, 'form', tracer.contract.bodyAs(hasFile ? 'multipart/form-data' : formType))
  return true
}
