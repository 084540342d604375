import { type JsonObject, listOf, recordOf } from '../../../base/record'
import { formType } from '../../program/contract'
import { methodsOf, type Native, type Tracing } from '../../program/natives'
import type { Program } from '../../program/program'
import {
  decided,
  type Input,
  isFalse,
  type Located,
  membersOf,
  type Outside,
  oneOf,
  outside,
  plainTextOf,
  text,
  unknown,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'
import { schemasOf } from '../../types/schemas'
import {
  builder,
  confirmation,
  type Fields,
  formFields,
  formOf,
  holdsFile,
  noFields,
  partsIn,
  prefixOf,
  schemaOf,
  withToken,
} from './symfony-form-fields'

const built = 'symfony.BuiltForm'

/** A form, which keeps the arguments that it was created with. */
const made =
  (how: string): Native =>
  ({ args }) =>
    outside(`${how}()`, { args, data: how })

interface Building extends Fields {
  type: Located<'type'> | undefined
  name: string | undefined
}

/** `$this->createFormBuilder()->add('name', TextType::class)->getForm()` */
const building =
  (at: number): Native =>
  ({ args, tracer }) => {
    const type = oneOf(args[at])
    const own = type.is === 'type' ? type : undefined
    const name = at > 0 ? plainTextOf(args[0]) : own ? undefined : 'form'
    // `$this->createFormBuilder($order)` fills what it is given.
    const parts = partsIn(tracer, own ? args[at + 1] : type)
    const data: Building = { ...noFields(parts), type: own, name }
    return outside(builder, { args, data })
  }

/** A search reads its fields from the address, under its name if it has one. */
function search(tracer: Tracing, form: Value | undefined): void {
  const { method, query } = tracer.contract
  if (method !== 'GET') return
  const made = madeOf(tracer, form)
  if (made) lookFor(tracer, made, made.name ? query.get(made.name) : query)
  else query.isPassedOn = true
}

function lookFor(tracer: Tracing, { schema }: Made, sent: Input): void {
  const schemas = schemasOf(tracer)
  const { properties, ...rest } = schemas.resolved(schema)
  for (const [name, one] of Object.entries(recordOf(properties))) sent.get(name).schema = recordOf(one)
  sent.isPassedOn ||= rest['x-discovery-incomplete'] !== undefined || !properties
}

/** A page with a form takes what is sent from it at its own address. */
const handleRequest: Native = ({ tracer, self, args }) => {
  const { contract, program } = tracer
  const request = oneOf(args[0])
  if (request.is !== 'outside' || request.path !== 'symfony.Request') return unknown
  if (isSearch(program, self)) search(tracer, self)
  else if (contract.method === 'GET') contract.showsForm = true
  else {
    const made = madeOf(tracer, self)
    const whole = made?.schema ?? {}
    const schemas = schemasOf(tracer)
    const sent = contract.method === 'PATCH' ? schemas.partial(whole) : whole
    const schema = made ? withToken(tracer, sent, made.type, made.options) : sent
    const resolved = schemas.resolved(schema)
    if (holdsFile(resolved)) contract.bodyTypes.delete(formType)
    const body = contract.bodyAs(holdsFile(resolved) ? 'multipart/form-data' : formType)
    if (made?.name) {
      // Of several forms on a page, one is sent.
      const isOnly = body.members.size === 0
      for (const one of body.members.values()) one.required = undefined
      const part = body.get(made.name)
      part.schema = schema
      if (isOnly && listOf(schemas.resolved(schema).required).length > 0) part.required = true
    } else if (made && Object.keys(schema).length > 0) body.schema = schema
  }
  return unknown
}

const submitted = new WeakSet<Value>()

/** Whoever opens the page of a form hasn't sent it yet. */
const isSent: Native = ({ tracer: { contract, program }, self }) => {
  const isOpened = contract.method === 'GET' && contract.showsForm && !submitted.has(oneOf(self))
  return isOpened && !isSearch(program, self) ? decided(false) : unknown
}

/**
 * `$form->submit($request->request->all())` takes the fields themselves, without the name of the form. With `false`
 * behind them, those that are missing stay as they are.
 */
const submit: Native = ({ tracer, self, args }) => {
  submitted.add(oneOf(self))
  const sent = oneOf(args[0])
  const made = sent.is === 'input' ? madeOf(tracer, self) : undefined
  if (sent.is === 'input' && (!made || sent.input === tracer.contract.query)) {
    if (made) lookFor(tracer, made, sent.input)
    else sent.input.isPassedOn = true
    return self
  }
  const whole = isFalse(args[1]) ? schemasOf(tracer).partial(made?.schema ?? {}) : (made?.schema ?? {})
  // A page sends the form under its name, with a token; programs send the fields alone.
  const isOfPage = made && sent.is === 'input' && sent.input.isPart
  const schema = isOfPage ? withToken(tracer, whole, made.type, made.options) : whole
  if (sent.is === 'input' && Object.keys(schema).length > 0) sent.input.schema = schema
  return self
}

interface Made {
  schema: JsonObject
  /** What the form calls itself in what is sent. */
  name: string | undefined
  type: Located<'type'> | undefined
  /** What it was made with, among them its options. */
  options: readonly Value[]
}

/** `$this->createForm(OrderType::class, $order)` */
function madeOf(tracer: Tracing, form: Value | undefined): Made | undefined {
  const made = oneOf(form)
  if (made.is !== 'outside') return undefined
  if (made.path === built) {
    const { data, args = [] } = oneOf(made.self) as Outside
    return { ...builtBy(tracer, data as Building), type: (data as Building).type, options: args }
  }
  const args = (made.args ?? []).map(oneOf)
  const isNamed = made.path.endsWith('createNamed()')
  const type = args[isNamed ? 1 : 0]
  if (type?.is !== 'type' || !/create(?:Form|Named)?\(\)$/.test(made.path)) return undefined
  const name = isNamed ? plainTextOf(args[0]) : prefixOf(tracer, type)
  return { schema: formOf(tracer, type), name, type, options: args }
}

/** Fields may have been added to those of a type. */
function builtBy(tracer: Tracing, { type, name, ...fields }: Building): Pick<Made, 'schema' | 'name'> {
  const own = schemaOf(fields)
  const hasOwn = fields.isOpen || Object.keys(fields.properties).length > 0
  if (!type) return { schema: hasOwn ? own : confirmation, name }
  const whole = formOf(tracer, type)
  const { properties, required } = schemasOf(tracer).resolved(whole)
  const all = {
    ...own,
    properties: { ...recordOf(properties), ...fields.properties },
    required: [...listOf(required), ...fields.required],
  }
  return { schema: hasOwn ? all : whole, name: name ?? prefixOf(tracer, type) }
}

const saysGet = /(?:setMethod\(|['"]method['"]\s*=>)\s*(?:['"]GET|Request::METHOD_GET)/

/** What a search looks for stands in the address: its options say so, its type, or who builds it. */
function isSearch(program: Program, form: Value | undefined): boolean {
  const made = oneOf(form)
  if (made.is !== 'outside') return false
  const args = (made.args ?? []).map(oneOf)
  const [first] = args
  if (made.path === builder && (made.data as Fields).isSearch) return true
  if (args.some((one) => plainTextOf(membersOf(one).get('method')) === 'GET')) return true
  const type = first?.is === 'type' ? first : undefined
  const text = type && program.excerpt(type.module.path, type.code.line, type.code.lastLine)
  return saysGet.test(text ?? '') || isSearch(program, made.self)
}

export const formCalls: Record<string, Native> = {
  ...formFields,
  ...each('createForm AbstractController.createForm FormFactoryInterface.create', made('createForm')),
  // Also of `$this->container->get('form.factory')`.
  ...each('FormFactoryInterface.createNamed any.createNamed', made('createNamed')),
  ...each(
    'createFormBuilder AbstractController.createFormBuilder FormFactoryInterface.createBuilder',
    building(0),
  ),
  'FormFactoryInterface.createNamedBuilder': building(1),
  [`${builder}.getForm`]: ({ self }) => outside(built, { ...(self && { self }) }),
  'any.handleRequest': handleRequest,
  'any.submit': submit,
  ...methodsOf(['createForm()', 'createNamed()', built], each('isSubmitted isValid', isSent)),
  // `$request->query->all($form->getName())`
  'createForm().getName': ({ tracer, self }) => {
    const name = madeOf(tracer, self)?.name
    return name === undefined ? undefined : text(name)
  },
}
