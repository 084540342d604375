/*
 * Turns entities marked as resources into routes and says what each route takes and gives.
 * addResources goes through the types of a module, picks operations from the mark itself, from
 * marks beside it or from the usual set, and adds a route for each to one router kept in `found`.
 * Operations built with `new` arrive as outside values from operationCalls, and operationsIn knows
 * them by their path. A contract is filled only when the `read` of its route is called, so the
 * schemas must be in `found` by then.
 */
import { recordOf } from '../../../base/record'
import type { Mark, TypeCode } from '../code'
import type { Native, Tracing } from '../program/natives'
import { itemsOf, type Module, oneOf, outside, pathIn, plainTextOf, type Value } from '../program/values'
import type { Schemas } from '../types/schemas'
import { Marks } from './marks'
import type { PathStyle } from './path-styles'
import { joinPaths, type Reading, type Router, Routers } from './routes'
import { isClosed } from './symfony-access'
import { routeFiles } from './symfony-files'

// Entities say themselves which operations they have: `#[ApiResource(operations: [new Get(), new Post()])]`.

type Named = ReadonlyMap<string, Value>

/**
 * The second entry says whether the address ends with the key of one thing. The keys are matched
 * exactly, so names from older lists have to be brought to this spelling first.
 */
const verbs: Record<string, [method: string, isItem: boolean]> = {
  Get: ['GET', true],
  GetCollection: ['GET', false],
  Post: ['POST', false],
  Put: ['PUT', true],
  Patch: ['PATCH', true],
  Delete: ['DELETE', true],
}

/**
 * operationsIn casts `data` to an Operation on the strength of this path alone, so no other kind
 * of value may use it.
 */
const operation = 'api-platform.Operation'
interface Operation {
  verb: string
  named: Named
}

export const operationCalls: Record<string, Native> = Object.fromEntries(
  Object.keys(verbs).map((verb) => [
    verb,
    ({ named }) => outside(operation, { data: { verb, named } satisfies Operation }),
  ]),
)

/**
 * Looked up with the last word in lower case, so `SalesPerson` ends up at `sales_people`.
 */
const irregular: Record<string, string> = { person: 'people', child: 'children', data: 'data', news: 'news' }

/** `BlogPost` is found at `blog_posts`. */
function placeOf(name: string, separator: string): string {
  // A word begins where a capital follows a small letter or digit, and at the last capital of a
  // run that goes on in small letters: `APIKey` becomes `api_key`, not `a_p_i_key`.
  const words = name.replace(/(?<=[a-z\d])(?=[A-Z])|(?<=[A-Z])(?=[A-Z][a-z])/g, separator).toLowerCase()
  // Only the last word gets a plural. Without a separator lastIndexOf gives -1, so `start` is
  // empty and the whole name counts as the last word.
  const start = words.slice(0, words.lastIndexOf(separator) + 1)
  const last = words.slice(start.length)
  if (irregular[last]) return start + irregular[last]
  // A vowel before the `y` keeps it: `category` becomes `categories`, but `key` becomes `keys`.
  if (/[^aeiou]y$/.test(last)) return `${start}${last.slice(0, -1)}ies`
  return `${start}${last}${/(?:s|x|z|ch|sh)$/.test(last) ? 'es' : 's'}`
}

/**
 * Arguments without a name are left out, so what is said by position alone has no effect here.
 */
const saidIn = (marks: Marks, mark: Mark): Named =>
  new Map(mark.args.flatMap(({ name }) => (name ? [[name, marks.named(mark, name)!] as const] : [])))

/** What identifies a thing in its address. */
function keyOf({ fields }: TypeCode): string {
  // A field marked as identifier goes before one marked `Id`, since an entity may show another key
  // than the one it is stored by.
  const own = fields.find(({ marks }) =>
    marks.some(
      ({ name, args }) =>
        name === 'ApiProperty' &&
        args.some((one) => one.name === 'identifier' && JSON.stringify(one.value).includes('true')),
    ),
  )
  return (own ?? fields.find(({ marks }) => marks.some(({ name }) => name === 'Id')))?.name ?? 'id'
}

/**
 * The answer is kept for the whole run. `false` is an answer too, which is why it is compared with
 * undefined.
 */
function hasDashes({ program, found }: Tracing): boolean {
  const known = found.get('api-platform dashes') as boolean | undefined
  if (known !== undefined) return known
  const config = program.paths.filter((path) => /(?:^|\/)config\/(?:.*\/)?api_platform\.php$/.test(path))
  // Settings written in PHP are searched as source text, and only in their first 500 lines.
  const texts = [...program.settings.values(), ...config.map((path) => program.excerpt(path, 1, 500))]
  const isSaid = texts.some((text) => /path_segment_name_generator\.dash/.test(text))
  found.set('api-platform dashes', isSaid)
  return isSaid
}

/** Before version 4, what replaces a thing was there unless somebody took it away. */
const hasPut = ({ program }: Tracing): boolean =>
  ![...program.settings.values()].some((text) => /"api-platform\/(?:core|symfony)"\s*:\s*"[~^]?4/.test(text))

/** All of them stand below one path, which a file of routes says. */
export function entityRouter(tracer: Tracing, style: PathStyle): Router {
  // The router is made once, so the style and the prefix found at the first call hold for all
  // later ones.
  const known = tracer.found.get('api-platform') as Router | undefined
  if (known) return known
  const router = Routers.of(tracer).make(style)
  router.prefix = routeFiles(tracer).folders.find(({ type }) => type === 'api_platform')?.prefix ?? ''
  tracer.found.set('api-platform', router)
  return router
}

export function addResources(tracer: Tracing, module: Module, style: PathStyle): void {
  const marks = new Marks(tracer, module)
  const separator = hasDashes(tracer) ? '-' : '_'
  for (const { code } of module.types.values()) {
    const resources = marks.all(code, 'ApiResource')
    if (resources.length === 0) continue
    const router = entityRouter(tracer, style)
    // These count only where the resource lists no operations itself, and then for every resource
    // mark of the type.
    const beside = code.marks.flatMap((mark): Operation[] =>
      verbs[mark.name] ? [{ verb: mark.name, named: saidIn(marks, mark) }] : [],
    )
    for (const mark of resources) {
      const named = saidIn(marks, mark)
      const listed = operationsIn(named)
      const usual = Object.keys(verbs).filter((verb) => verb !== 'Put' || hasPut(tracer))
      // An empty list of operations is still a list and gives no routes; only undefined leads on
      // to the marks beside it and then to the usual set.
      const own = listed ?? (beside.length > 0 ? beside : usual.map((verb) => ({ verb, named: new Map() })))
      const name = plainTextOf(named.get('shortName')) ?? code.name
      const start = joinPaths(pathIn(named.get('routePrefix')), placeOf(name, separator))
      for (const { verb, named: said } of own) {
        const [method, isItem] = verbs[verb]!
        // A template of the operation goes before one of the resource, which then holds for single
        // things and collections alike.
        const template = said.get('uriTemplate') ?? said.get('path') ?? named.get('uriTemplate')
        const usualPath = isItem ? `${start}/{${keyOf(code)}}` : start
        // A template takes the place of the name and the key but still stands below the prefix of
        // the resource.
        const place = template ? joinPaths(pathIn(named.get('routePrefix')), pathIn(template)) : usualPath
        // The ending for a format is optional, so `/books/{id}{._format}` is noted as
        // `/books/{id}`.
        const path = place.replace(/\{\._format\}|\.\{_format\}/g, '')
        router.add({
          is: 'route',
          route: {
            method: plainTextOf(said.get('method')) ?? method,
            path,
            module,
            line: code.line,
            handlers: [outside(`api-platform.${verb}`)],
            read: (reading) => read(reading, code, verb, [said, named]),
          },
        })
      }
    }
  }
}

/** Those in a list; before version 3 there were two, with names as keys or as items. */
function operationsIn(named: Named): Operation[] | undefined {
  // Both the items of a list and the values under names are looked at; what is no operation is
  // dropped.
  const listed = named.get('operations')
  if (listed)
    return [...itemsOf(listed), ...valuesOf(listed)].flatMap((one) =>
      one.is === 'outside' && one.path === operation ? [one.data as Operation] : [],
    )
  // The key decides what a bare `get` means: one thing under `itemOperations`, the collection
  // under the other.
  const older = ['itemOperations', 'collectionOperations'].flatMap((key) => {
    const said = named.get(key)
    if (!said) return []
    const isItem = key === 'itemOperations'
    const one = (name: string, about: Value | undefined): Operation => {
      const own: Named = about?.is === 'object' ? about.members : new Map()
      // The method goes before the name: `publish` with the method `PATCH` becomes `Patch`.
      // Without a method it is no known verb and falls back to `Get` or `GetCollection`.
      const verb = (plainTextOf(own.get('method')) ?? name).toLowerCase()
      const called =
        verb === 'get' && !isItem ? 'GetCollection' : verb.replace(/^./, (first) => first.toUpperCase())
      return { verb: verbs[called] ? called : isItem ? 'Get' : 'GetCollection', named: own }
    }
    const names = itemsOf(said).flatMap((item) => plainTextOf(item) ?? [])
    const members = oneOf(said)
    return [
      ...names.map((name) => one(name, undefined)),
      ...(members.is === 'object' ? [...members.members].map(([name, about]) => one(name, about)) : []),
    ]
  })
  // Empty lists mean that there are no operations, undefined that nothing was said, and
  // addResources treats the two differently.
  return named.has('itemOperations') || named.has('collectionOperations') ? older : undefined
}

const valuesOf = (value: Value): Value[] => {
  const one = oneOf(value)
  return one.is === 'object' ? [...one.members.values()] : []
}

/**
 * The body goes by the HTTP method, which an operation may change, but the replies go by the verb.
 */
function read({ contract, tracer, path, route }: Reading, code: TypeCode, verb: string, said: Named[]): void {
  // One `security` on the operation or on the resource is enough. It tells that somebody must be
  // let in but not how he signs in, hence the gap.
  const asks = said.some((one) => one.has('security')) || isClosed(tracer, path)
  if (asks) contract.gaps.add('auth-unknown')
  contract.isOpen = asks === false
  const schemas = tracer.found.get('schemas') as Schemas
  const isPart = (name: string) => said.some((one) => one.has(name))
  const schema = () =>
    schemas.ofType({ type: { is: 'named', name: code.name, of: [] }, module: route.module })
  const input = contract.method === 'POST' || contract.method === 'PUT' || contract.method === 'PATCH'
  // Only some of its fields come and go where groups are named.
  if (input) {
    // The body is noted even where its fields stay open.
    const body = contract.bodyAs('application/json')
    if (!isPart('denormalizationContext') && !isPart('input')) body.schema = recordOf(schema())
  }
  // Where the output is named otherwise, no reply is noted here, except for Delete, which has no
  // content to describe.
  if (verb === 'Delete') contract.reply({ status: '204' })
  else if (!isPart('normalizationContext') && !isPart('output')) {
    const one = schema()
    contract.reply({
      status: verb === 'Post' ? '201' : '200',
      schema: verb === 'GetCollection' ? { type: 'array', items: one } : one,
    })
  }
}
