/*
 * Turns Razor pages into routes and notes what each takes and answers. A page comes in through the
 * class file beside its markup or, where there is none, through the methods in the markup itself;
 * both ways end in readPageOf. That one settles the address, picks the model class and adds a
 * route for each verb and address. The read callback of a route then fills the contract: sign-in,
 * bound properties, the choice among handlers, and last the handlers themselves. Access rules and
 * extra addresses are gathered from the text of the program's C# files and matched by page name
 * and area, or by page name alone.
 */
import type { Field, TypeCode } from '../../code'
import { formType, type Reply } from '../../program/contract'
import type { Meaning } from '../../program/meanings'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { moduleOf } from '../../program/program'
import type { Located, Module } from '../../program/values'
import { readCode } from '../../read-source'
import { string } from '../../types/basics'
import { withoutNull } from '../../types/combined'
import { asNeeded } from '../../types/needed-fields'
import { schemasOf } from '../../types/schemas'
import { Marks, methodsOfType } from '../marks'
import { joinPaths, type Reading, Routers } from '../routes'
import { noteForgery } from './aspnet-antiforgery'
import { noteAsked } from './aspnet-asked'
import { style } from './aspnet-branches'
import { readHandler } from './aspnet-handlers'
import { writeFor } from './aspnet-json'
import { noteFields, partsNamed } from './aspnet-parameters'
import { authorizedBy, bare } from './aspnet-schemes'
import { noteSignIn } from './aspnet-sign-in'

// `Pages/Cars/Edit.cshtml` with `@page "{id}"` answers at `/Cars/Edit/{id}`; the class beside it does the work.

export const besidePage = /\.cshtml\.cs$/

/** Pages stand in a folder of this name, those of an area in its own. */
const inFolder = /^(?:.*?\/)??(?:Areas\/([^/]+)\/)?Pages\/(.+)\.cshtml(?:\.cs)?$/

/**
 * The lookahead wants the verb to end there: `OnGet` and `OnPostDelete` match, `OnPostpone` does
 * not.
 */
const handler = /^On(Get|Head|Post|Put|Patch|Delete)(?![a-z])/

interface Place {
  path: string
  /** How settings name it. */
  page: string
  /**
   * Empty for a page outside any area.
   */
  area: string
}

const saysPage = /^\uFEFF?[ \t]*@page\b(?:[ \t]+"([^"]*)")?/m

function placeOf({ path }: Module, markup: string): Place | undefined {
  const [directive, said = ''] = saysPage.exec(markup) ?? []
  const [, area = '', name] = inFolder.exec(path) ?? []
  // A template that begins with `/` or `~/` replaces the address that the folders give instead of
  // being added to it.
  const isWhole = /^~?\//.test(said)
  if (directive === undefined || (name === undefined && !isWhole)) return undefined
  const page = `/${name ?? ''}`
  // The address drops a last `Index`, but `page` keeps it, since conventions name pages with it.
  const usual = joinPaths(`/${area}`, page.replace(/\/Index$/, '/'))
  return { path: isWhole ? said.replace(/^~/, '') : joinPaths(usual, said), page, area }
}

/** `@model Shop.Pages.EditModel`, or the only class that stands beside the page. */
function modelOf({ types }: Module, markup: string): TypeCode | undefined {
  const [, name = ''] = /^[ \t]*@model\s+(?:\w+\.)*(\w+)/m.exec(markup) ?? []
  const all = [...types.values()].map(({ code }) => code).filter(({ sort }) => sort === 'class')
  return all.find((one) => one.name === name) ?? all.find((one) => one.bases.length > 0) ?? all[0]
}

/**
 * One convention. Several may cover the same page, some opening and some closing it.
 */
interface Rule {
  isOpen: boolean
  covers(place: Place): boolean
}

/** `options.Conventions.AuthorizeFolder("/Staff")` and its like; `MapRazorPages().RequireAuthorization()` closes all. */
const rulesOf = once(({ program }: Tracing): readonly Rule[] => {
  const rules = program.paths.flatMap((path): Rule[] => {
    if (!path.endsWith('.cs')) return []
    const source = program.excerpt(path, 1, Number.POSITIVE_INFINITY)
    if (!/RazorPages\w*\(|\.Conventions\b/.test(source)) return []
    const isClosed = /\bMapRazorPages\(\)\s*\.RequireAuthorization\(/.test(source)
    const said = source.matchAll(
      /\.(Authorize|AllowAnonymousTo)(Area)?(Folder|Page)\(\s*"([^"]*)"(?:\s*,\s*"([^"]*)")?/g,
    )
    return [
      ...(isClosed ? [{ isOpen: false, covers: () => true }] : []),
      ...[...said].map(([, what, ofArea, kind, first = '', second = '']): Rule => {
        // With an area the first text is the area and the second the page. Without one the first
        // is the page, and a second text, such as a policy, is dropped.
        const [area, page] = ofArea ? [first, second] : ['', first]
        // The slash at the end keeps `/Staff` from covering `/StaffRoom/Index`. The root folder
        // `/` stays `/` and so covers each page of its area.
        const below = `${page.replace(/\/$/, '')}/`
        return {
          isOpen: what !== 'Authorize',
          covers: (place) =>
            place.area === area &&
            (place.page === page || (kind === 'Folder' && place.page.startsWith(below))),
        }
      }),
    ]
  })
  return rules
})

/** `options.Conventions.AddPageRoute("/Staff/Index", "staff")` gives a page one more address. */
const moreOf = (tracer: Tracing, { page }: Place): string[] =>
  addedPlaces(tracer).flatMap(([of, path]) => (of === page ? [joinPaths('/', path)] : []))
const addedPlaces = once(({ program }: Tracing) =>
  program.paths.flatMap((path) =>
    path.endsWith('.cs')
      ? [...program.excerpt(path, 1, Number.POSITIVE_INFINITY).matchAll(addsPlace)].map(
          ([, page = '', path = '']): [string, string] => [page, path],
        )
      : [],
  ),
)
const addsPlace = /\.AddPageRoute\(\s*"([^"]*)"\s*,\s*"([^"]*)"/g

/** Pages without a class beside them may have its methods in `@functions { … }`. */
export function readLonePages(tracer: Tracing): void {
  const { program } = tracer
  for (const path of program.others) {
    // Pages with a class file are left to readPage, so none is read twice.
    if (!path.endsWith('.cshtml') || program.has(`${path}.cs`)) continue
    const markup = program.excerpt(path, 1, Number.POSITIVE_INFINITY)
    if (!saysPage.test(markup)) continue
    const code = readCode(`${path}.cs`, functionsIn(markup))
    if (code) readPageOf(tracer, moduleOf(path, 'csharp', code), markup)
  }
}

/** The methods of a page as a class, each in its line. */
function functionsIn(markup: string): string {
  const at = /@functions\s*\{/.exec(markup)
  // An empty class still lets the page be read, and so get its GET route.
  if (!at) return 'class Page : PageModel { }'
  const start = at.index + at[0].length
  let end = start
  // Counting starts inside the opening brace and stops just after the one that closes it. The
  // slice therefore ends with that brace, which closes the made-up class too.
  for (let depth = 1; end < markup.length && depth > 0; end += 1)
    depth += markup[end] === '{' ? 1 : markup[end] === '}' ? -1 : 0
  const above = '\n'.repeat(markup.slice(0, start).split('\n').length - 1)
  return `${above}class Page : PageModel {${markup.slice(start, end)}`
}

/** The page that a file belongs to, if it is one. */
export function readPage(tracer: Tracing, module: Module): void {
  if (besidePage.test(module.path))
    readPageOf(tracer, module, tracer.program.excerpt(module.path.replace(/\.cs$/, ''), 1, 100))
}

/**
 * The same object goes into the replies of many contracts, so a change made to it in one would
 * show in all.
 */
const page: Reply = { status: '200', schema: string, mediaType: 'text/html' }

/**
 * Razor Pages run a handler even when binding failed, so a missing field is refused only where
 * code looks at the outcome itself.
 */
const checks = /\bModelState\.IsValid\b|\bValidateModel\(/

/** `[BindProperty] public Order Order { get; set; }` is filled from the form that is sent: from `Order.Name` and its like. */
function noteBound(reading: Reading, marks: Marks, field: Field, isChecked: boolean): void {
  const { contract, tracer } = reading
  const schemas = schemasOf(tracer)
  const mark = marks.find(field, 'BindProperty')
  if (!field.type) return
  const typed = { type: field.type, module: marks.scope.module }
  noteAsked(tracer, typed, isChecked)
  const schema = asNeeded(schemas, withoutNull(schemas.ofType(typed)), typed, contract.needed)
  const whole = schemas.resolved(schema)
  // One file anywhere in the type, however deep, makes the whole form multipart.
  const hasFile = JSON.stringify(whole).includes('"format":"binary"')
  const isMultipart = hasFile || contract.bodyTypes.has('multipart/form-data')
  // The types noted for earlier fields go, so that one form type remains. Later fields find
  // multipart there and stay with it.
  if (isMultipart) contract.bodyTypes.clear()
  const body = contract.bodyAs(isMultipart ? 'multipart/form-data' : formType)
  const name = marks.text(mark, 'Name') ?? field.name
  if (whole.properties)
    noteFields(reading, whole, partsNamed(tracer, tracer.meanings.of(typed)), {
      start: `${name}.`,
      into: body,
    })
  else {
    // A type without properties is one input under its own name, with no `Order.` before it.
    const input = body.get(name)
    input.schema = schema
    if (isChecked && marks.find(field, 'BindRequired', 'Required')) input.required = true
  }
}

/** Also what classes above the one of a page take. */
function noteAllBound(reading: Reading, owner: Meaning & { is: 'defined' }, isChecked: boolean): void {
  const { tracer } = reading
  const { code, module } = owner
  // The class is searched as text from its first to its last line. A check found here also counts
  // for the classes above it, but one found above does not count for those below.
  const isOwn = checks.test(tracer.program.excerpt(module.path, code.line, code.lastLine))
  const marks = new Marks(tracer, module, code)
  // `[BindProperties]` above a class means all that can be set.
  const areAll = marks.find(code, 'BindProperties') !== undefined
  // A property with its own `[BindProperty]` is taken as it is; those that count only through the
  // class must also be visible and settable.
  const isBound = (one: Field) =>
    marks.find(one, 'BindProperty') !== undefined || (areAll && !one.hidden && !one.fixed && !one.computed)
  for (const field of code.fields.filter(isBound)) noteBound(reading, marks, field, isChecked || isOwn)
  for (const base of tracer.meanings.bases(owner)) {
    const above = tracer.meanings.of(base)
    // The climb ends at a base that the program does not define, and at one that leads back to the
    // same class.
    if (above.is === 'defined' && above.code !== code) noteAllBound(reading, above, isChecked || isOwn)
  }
}

function readPageOf(tracer: Tracing, module: Module, markup: string): void {
  const place = placeOf(module, markup)
  const model = place && modelOf(module, markup)
  if (!model) return
  const router = Routers.of(tracer).make(style, true)
  const marks = new Marks(tracer, module, model)
  const rules = rulesOf(tracer).filter((rule) => rule.covers(place))
  const isOpen =
    Boolean(marks.find(model, 'AllowAnonymous')) ||
    /^[ \t]*@attribute\s+\[AllowAnonymous\b/m.test(markup) ||
    rules.some((rule) => rule.isOpen)
  const isAsked = /^[ \t]*@attribute\s+\[Authorize\b/m.test(markup) || rules.some((rule) => !rule.isOpen)
  const authorized = [...authorizedBy(tracer, module, model.marks), ...(isAsked ? [bare] : [])]
  const handlers = [...methodsOfType(tracer, model, module)].flatMap((runs): Handler[] => {
    const { name } = runs.code
    const [start, verb] = handler.exec(name) ?? []
    // `OnPostDeleteAsync` gives `POST` and `Delete`; `OnGetAsync` gives `GET` and an empty name.
    return verb
      ? [{ verb: verb.toUpperCase(), name: name.slice(start!.length).replace(/Async$/, ''), runs }]
      : []
  })
  const add = (verb: string, path: string, own: readonly Handler[]) =>
    router.add({
      is: 'route',
      route: {
        method: verb,
        path,
        module,
        line: own[0]?.runs.code.line ?? model.line,
        handlers: own.slice(0, 1).map(({ runs }) => runs),
        read: (reading) => {
          reading.contract.tags = ['Pages']
          writeFor(tracer, module, 'controllers')
          noteSignIn(reading, { authorized, isOpen, isPage: true, marks: model.marks })
          noteForgery(reading, model.marks, true)
          if (verb === 'POST')
            noteAllBound(reading, { is: 'defined', code: model, module, bound: new Map() }, false)
          // This comes before noteHandlers, which takes inputs already there as known and so
          // leaves `handler` required where it must be.
          if (!isInPath.test(place.path)) noteChoice(reading, own)
          noteHandlers(reading, own)
        },
      },
    })
  // One that does nothing before it is shown has no method for that.
  for (const verb of new Set(['GET', ...handlers.map((one) => one.verb)])) {
    const own = handlers.filter((one) => one.verb === verb)
    for (const path of [place.path, ...moreOf(tracer, place)]) {
      const [variable] = isInPath.exec(path) ?? []
      // `@page "{handler?}"`: each that has a name has an address of its own.
      for (const one of variable ? own : [])
        if (one.name) add(verb, path.replace(isInPath, `/${one.name}`), [one])
      // With `/Cars/{handler?}`, `OnPost` and `OnPostDelete`, the loop above adds POST
      // `/Cars/Delete`, and `OnPost` remains here for `/Cars`. A variable that is not optional
      // stays in the path.
      const rest = variable ? own.filter(({ name }) => !name) : own
      if (verb === 'GET' || rest.length > 0)
        add(verb, variable?.endsWith('?}') ? path.replace(isInPath, '') : path, rest)
    }
  }
}

/** `OnPostDeleteAsync` answers `?handler=Delete`. */
interface Handler {
  verb: string
  name: string
  runs: Located<'function'>
}

/**
 * The word boundary keeps `{handlerId}` out, while `{handler?}` and `{handler:alpha}` match
 * together with the slash before them.
 */
const isInPath = /\/?\{handler\b[^}]*\}/i

/** Of several for one method, `?handler=` chooses. */
function noteChoice({ contract }: Reading, own: readonly Handler[]): void {
  const called = own.flatMap(({ name }) => name || [])
  if (called.length === 0) return
  const which = contract.query.get('handler')
  which.schema = { type: 'string', enum: called }
  // `OnPostSave` with `OnPostDelete` needs the parameter. With a plain `OnPost` among them it may
  // be left out, and a GET without it still shows the page.
  which.required = called.length === own.length && contract.method !== 'GET'
}

/** What each of them takes and answers. */
function noteHandlers(reading: Reading, own: readonly Handler[]): void {
  const { contract } = reading
  const inputs = [contract.query, contract.header, contract.body]
  const all: Reply[] = []
  for (const { runs } of own) {
    // Taken anew for each handler, so that only the inputs this one adds lose their `required`
    // below.
    const known = new Set(inputs.flatMap(({ members }) => [...members.values()]))
    const { typed } = contract.body
    readHandler(reading, runs, 'form')
    // Two handlers that read different types leave no single schema for the body.
    if (typed && typed !== contract.body.typed) contract.gaps.add('body-schema-unknown')
    // The others do without.
    for (const { members } of own.length > 1 ? inputs : [])
      for (const one of members.values()) if (!known.has(one)) one.required = undefined
    // Without a result of its own, the page itself is shown.
    const made = contract.replies.splice(0)
    // No reply, or a bare 200, means the page is shown; a handler that answers with a 302 keeps
    // its replies as they are.
    const isShown = !made.some(({ status, mediaType }) => status !== '200' || mediaType)
    all.push(...(isShown ? [page] : made))
  }
  // Equal to an earlier reply. For HTML the value is not compared, so two handlers that show a
  // page give one reply.
  const isKnown = (one: Reply, at: number) =>
    all.findIndex(
      ({ status, mediaType, value, typed }) =>
        status === one.status &&
        mediaType === one.mediaType &&
        (value === one.value || /html/.test(mediaType ?? '')) &&
        typed === one.typed,
    ) < at
  // The list is empty when no handler exists, as for a GET without a method.
  contract.replies.push(...(all.length > 0 ? all.filter((one, at) => !isKnown(one, at)) : [page]))
}
