import { type JsonObject, recordOf } from '../../../base/record'
import { formType } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { type Located, oneOf, outside, plainTextOf, type Value } from '../../program/values'
import { integer, string } from '../../types/basics'
import { sentFor } from '../../types/given'
import { schemasOf } from '../../types/schemas'
import { methodNamed } from '../marks'
import type { Reading } from '../routes'
import { attribute, basesOf, namesIn, type View, viewAt } from './django-classes'
import { noteFilterSet } from './django-filters'
import { asForm, askedInForm } from './django-forms'
import { pageMethods, usual } from './django-ready'

// Pages that the framework makes of what a class says: a list, a form, something to look at.

/** `return super().get(request)`: a page of the framework is shown as usual. */
export function answerAsUsual(reading: Reading, view: View): void {
  const { tracer, contract } = reading
  const page = basesOf(tracer, view).find((name) => usual(pageMethods, name))
  if (!page) {
    contract.gaps.add('response-schema-unknown')
    return
  }
  readPage(reading, view, page)
  const leadsOn = page.endsWith('RedirectView')
  if (leadsOn || contract.method === 'POST') contract.reply({ status: '302' })
  if (!leadsOn) contract.reply({ status: '200', schema: string, mediaType: 'text/html' })
}

/** What a page is asked for: what its form sends, and what its own methods look up in the address. */
export function readPage(reading: Reading, view: View, base: string): void {
  callBefore(reading, view)
  if (reading.contract.method === 'POST') readForm(reading, view, base)
  else callOwn(reading, view)
  if (/(?:List|Filter)View$/.test(base)) readList(reading, view)
}

/** The framework calls these to show a page. */
const calledForPages =
  'get_queryset get_object get_form_class get_form_kwargs get_initial get_form get_context_data get_template_names get_redirect_url'.split(
    ' ',
  )

/** `def setup(self, request): self.search = request.GET.get('search')` runs before any method that answers. */
function callBefore({ tracer }: Reading, view: View): void {
  for (const name of ['setup', 'dispatch']) {
    const method = methodNamed(tracer, view, name)
    if (method) tracer.call(method, [outside('django.Request')], view.module)
  }
}

function callOwn({ tracer }: Reading, view: View): void {
  for (const name of calledForPages) {
    const method = methodNamed(tracer, view, name)
    if (method) tracer.call(method, [], view.module)
  }
}

/** A page with a form takes what that asks for; one that deletes something only wants to be asked. */
function readForm(reading: Reading, view: View, base: string): void {
  const { contract, tracer } = reading
  if (base.endsWith('DeleteView')) {
    contract.isFollowed = true
    return
  }
  const schema = formOf(reading, view)
  const { properties } = schemasOf(tracer).resolved(schema ?? {})
  if (!schema || Object.keys(recordOf(properties)).length === 0) {
    contract.gaps.add('body-unknown')
    return
  }
  const hasFile = Object.values(recordOf(properties)).some(
    (one) => sentFor(recordOf(one)).format === 'binary',
  )
  contract.bodyAs(hasFile ? 'multipart/form-data' : formType).schema = schema
}

function formOf({ tracer, contract }: Reading, view: View): JsonObject | undefined {
  const chosen = methodNamed(tracer, view, 'get_form_class')
  const form = chosen
    ? oneOf(tracer.call({ ...chosen, self: viewAt(contract, view, '') }, [], view.module))
    : attribute(tracer, view, 'form_class')
  if (form?.is === 'type') return schemasOf(tracer).ofValue(form)
  const fields = attribute(tracer, view, 'fields')
  const model = attribute(tracer, view, 'model')
  if (chosen || !fields || model?.is !== 'type') return undefined
  return fieldsOf(tracer, model, fields)
}

/** `model = Car`, `fields = ['name', 'year']`, without a form of its own */
function fieldsOf(tracer: Tracing, model: Located<'type'>, fields: Value): JsonObject {
  const schemas = schemasOf(tracer)
  const whole = schemas.resolved(schemas.ofValue(model))
  const { properties, required } = askedInForm(tracer, model, whole)
  const all = recordOf(properties)
  const names = plainTextOf(fields) === '__all__' ? Object.keys(all) : namesIn(fields)
  const taken = names.filter((name) => all[name] && !recordOf(all[name]).readOnly)
  return asForm({
    type: 'object',
    properties: Object.fromEntries(taken.map((name) => [name, all[name]])),
    required: (required as string[] | undefined)?.filter((name) => taken.includes(name)) ?? [],
  })
}

/** `paginate_by = 10`, and what a list is searched by. */
function readList(reading: Reading, view: View): void {
  const { tracer, contract } = reading
  const size = tracer.member(view, 'paginate_by', view.module)
  const isWhole =
    size.is === 'constant' ? size.value === null : size.is === 'outside' && size.path === 'paginate_by'
  if (!isWhole) contract.query.get('page').schema = integer
  if (!basesOf(tracer, view).some((name) => name.endsWith('FilterView'))) return
  const fields = attribute(tracer, view, 'filterset_fields')
  for (const name of fields?.is === 'object' ? fields.members.keys() : namesIn(fields))
    contract.query.get(name).schema = { type: 'string' }
  const filters = attribute(tracer, view, 'filterset_class')
  if (filters ? !noteFilterSet(reading, filters) : !fields) contract.gaps.add('query-unknown')
}
