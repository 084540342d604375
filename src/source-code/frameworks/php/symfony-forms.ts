import { formType } from '../../program/contract'
import type { Native, Tracing } from '../../program/natives'
import type { Program } from '../../program/program'
import {
  isFalse,
  type Located,
  membersOf,
  oneOf,
  outside,
  plainTextOf,
  unknown,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'
import { schemasOf } from '../../types/schemas'
import { formFields, formOf, holdsFile, prefixOf } from './symfony-form-fields'

/** A form, which keeps the arguments that it was created with. */
const made =
  (how: string): Native =>
  ({ args }) =>
    outside(`${how}()`, { args, data: how })

/** A page with a form takes what is sent from it at its own address. */
const handleRequest: Native = ({ tracer, self, args }) => {
  const { contract, program } = tracer
  const request = oneOf(args[0])
  if (request.is !== 'outside' || request.path !== 'symfony.Request' || isSearch(program, self))
    return unknown
  if (contract.method === 'GET') contract.showsForm = true
  else {
    const made = madeOf(tracer, self)
    const whole = made ? formOf(tracer, made.type) : {}
    const schemas = schemasOf(tracer)
    const schema = contract.method === 'PATCH' ? schemas.partial(whole) : whole
    const resolved = schemas.resolved(schema)
    if (holdsFile(resolved)) contract.bodyTypes.delete(formType)
    const body = contract.bodyAs(holdsFile(resolved) ? 'multipart/form-data' : formType)
    if (made?.name) body.get(made.name).schema = schema
    else if (made && Object.keys(schema).length > 0) body.schema = schema
  }
  return unknown
}

/**
 * `$form->submit($request->request->all())` takes the fields themselves, without the name of the form. With `false`
 * behind them, those that are missing stay as they are.
 */
const submit: Native = ({ tracer, self, args }) => {
  const sent = oneOf(args[0])
  const made = sent.is === 'input' ? madeOf(tracer, self) : undefined
  const whole = made ? formOf(tracer, made.type) : {}
  const schema = isFalse(args[1]) ? schemasOf(tracer).partial(whole) : whole
  if (sent.is === 'input' && Object.keys(schema).length > 0) sent.input.schema = schema
  return self
}

/** `$this->createForm(OrderType::class, $order)`: the type of a form, and what it calls itself in what is sent. */
function madeOf(
  tracer: Tracing,
  form: Value | undefined,
): { type: Located<'type'>; name: string | undefined } | undefined {
  const made = oneOf(form)
  if (made.is !== 'outside') return undefined
  const args = (made.args ?? []).map(oneOf)
  const isNamed = made.path.endsWith('createNamed()')
  const type = args[isNamed ? 1 : 0]
  if (type?.is !== 'type' || !/create(?:Form|Named)?\(\)$/.test(made.path)) return undefined
  return { type, name: isNamed ? plainTextOf(args[0]) : prefixOf(tracer, type) }
}

const saysGet = /(?:setMethod\(|['"]method['"]\s*=>)\s*(?:['"]GET|Request::METHOD_GET)/

/** What a search looks for stands in the address: its options say so, its type, or who builds it. */
function isSearch(program: Program, form: Value | undefined): boolean {
  const made = oneOf(form)
  if (made.is !== 'outside') return false
  const args = (made.args ?? []).map(oneOf)
  const [first] = args
  if (made.path.endsWith('.setMethod()') && plainTextOf(first) === 'GET') return true
  if (args.some((one) => plainTextOf(membersOf(one).get('method')) === 'GET')) return true
  const type = first?.is === 'type' ? first : undefined
  const text = type && program.excerpt(type.module.path, type.code.line, type.code.lastLine)
  return saysGet.test(text ?? '') || isSearch(program, made.self)
}

export const formCalls: Record<string, Native> = {
  ...formFields,
  ...each('createForm AbstractController.createForm FormFactoryInterface.create', made('createForm')),
  'FormFactoryInterface.createNamed': made('createNamed'),
  'any.handleRequest': handleRequest,
  'any.submit': submit,
}
