/*
 * Finds the operations of API Platform resources and adds a route for each to one router that is
 * shared per program. `addResources` takes them from marks on classes, `addDescribed` from XML and
 * YAML settings. `operationCalls` turns `new Get(…)` into a value that `operationsIn` later
 * recognizes by its path. Routes from marks read their contract through `readOperation` when
 * asked; those from settings only note that their access is unknown.
 */
import { recordOf } from '../../../base/record'
import type { Mark } from '../../code'
import type { Native, Tracing } from '../../program/natives'
import { Noted, once } from '../../program/once'
import { moduleOf } from '../../program/program'
import { itemsOf, type Module, oneOf, outside, pathIn, plainTextOf, type Value } from '../../program/values'
import { Marks } from '../marks'
import type { PathStyle } from '../path-styles'
import { pluralOf } from '../plural'
import { joinPaths, type Reading, type Router, Routers } from '../routes'
import { keyOf, link, type Named, readOperation } from './symfony-api-operations'
import { routeFiles } from './symfony-files'
import { settingsIn, withParameters } from './symfony-parameters'
import { attributesIn } from './symfony-xml'

// Entities say themselves which operations they have: `#[ApiResource(operations: [new Get(), new Post()])]`.

const verbs: Record<string, [method: string, isItem: boolean]> = {
  Get: ['GET', true],
  GetCollection: ['GET', false],
  Post: ['POST', false],
  Put: ['PUT', true],
  Patch: ['PATCH', true],
  Delete: ['DELETE', true],
}

const operation = 'api-platform.Operation'
/**
 * `verb` has to be a key of `verbs`, as `addResources` looks it up without a check; each place
 * that makes one sees to it.
 */
interface Operation {
  verb: string
  named: Named
}

/**
 * Nothing is constructed: each call only keeps its verb and its named arguments, so positional
 * ones are lost.
 */
export const operationCalls: Record<string, Native> = {
  ...Object.fromEntries(
    Object.keys(verbs).map((verb): [string, Native] => [
      verb,
      ({ named }) => outside(operation, { data: { verb, named } satisfies Operation }),
    ]),
  ),
  Link: ({ named }) => outside(link, { data: named }),
}

/** Which form an answer has may stand at the end. */
const formats = /\{\._format\}|\.\{_format\}/g

/** `BlogPost` is found at `blog_posts`. */
function placeOf(name: string, separator: string): string {
  // Splits before a capital after a small letter or digit, and before the last capital of a run:
  // `APIKey` becomes `api_key`. Only the last word gets its plural.
  const words = name.replace(/(?<=[a-z\d])(?=[A-Z])|(?<=[A-Z])(?=[A-Z][a-z])/g, separator).toLowerCase()
  const start = words.slice(0, words.lastIndexOf(separator) + 1)
  return start + pluralOf(words.slice(start.length))
}

/**
 * Arguments without a name are left out, as options are only looked up by name.
 */
const saidIn = (marks: Marks, mark: Mark): Named =>
  new Map(mark.args.flatMap(({ name }) => (name ? [[name, marks.named(mark, name)!] as const] : [])))

/**
 * Searches for the generator's name as text, both in the settings and in the PHP files of
 * configuration.
 */
const hasDashes = once(({ program }: Tracing): boolean => {
  const config = program.paths.filter((path) => /(?:^|\/)config\/(?:.*\/)?api_platform\.php$/.test(path))
  const texts = [...program.settings.values(), ...config.map((path) => program.excerpt(path, 1, 500))]
  const isSaid = texts.some((text) => /path_segment_name_generator\.dash/.test(text))
  return isSaid
})

/** Before version 4, what replaces a thing was there unless it was switched off. */
const hasPut = ({ program }: Tracing): boolean =>
  ![...program.settings.values()].some((text) => /"api-platform\/(?:core|symfony)"\s*:\s*"[~^]?4/.test(text))

const ofEntities = new Noted<Router>()

/** All of them stand below one path, which a file of routes says. */
export function entityRouter(tracer: Tracing, style: PathStyle): Router {
  // The first call makes the router, so its style stays for all later ones.
  const known = ofEntities.in(tracer)
  if (known) return known
  const router = Routers.of(tracer).make(style)
  // A prefix such as `//api` loses its second slash; without such an entry in the routes it starts
  // from an empty one.
  const place = routeFiles(tracer).folders.find(({ type }) => type === 'api_platform')
  router.prefix = withParameters(tracer, place?.prefix ?? '').replace(/^\/{2,}/, '/')
  ofEntities.set(tracer, router)
  return router
}

export function addResources(tracer: Tracing, module: Module, style: PathStyle): void {
  const marks = new Marks(tracer, module)
  const separator = hasDashes(tracer) ? '-' : '_'
  for (const { code } of module.types.values()) {
    const resources = marks.all(code, 'ApiResource')
    if (resources.length === 0) continue
    const router = entityRouter(tracer, style)
    // Operations may also stand as marks beside `ApiResource`: `#[Get]`, `#[Post]`.
    const beside = code.marks.flatMap((mark): Operation[] =>
      verbs[mark.name] ? [{ verb: mark.name, named: saidIn(marks, mark) }] : [],
    )
    for (const mark of resources) {
      const named = saidIn(marks, mark)
      const listed = operationsIn(named)
      // Only the usual set drops `Put`; a resource that lists it keeps it.
      const usual = Object.keys(verbs).filter((verb) => verb !== 'Put' || hasPut(tracer))
      // A list wins over marks beside it, and those over the usual set. An empty list is still a
      // list and gives no routes at all.
      const own = listed ?? (beside.length > 0 ? beside : usual.map((verb) => ({ verb, named: new Map() })))
      const name = plainTextOf(named.get('shortName')) ?? code.name
      const start = joinPaths(pathIn(named.get('routePrefix')), placeOf(name, separator))
      for (const { verb, named: said } of own) {
        const [method, isItem] = verbs[verb]!
        // The operation's own template comes first, under its newer or older name, and then that
        // of the resource.
        const template = said.get('uriTemplate') ?? said.get('path') ?? named.get('uriTemplate')
        const usualPath = isItem ? `${start}/{${keyOf(code)}}` : start
        const place = template ? joinPaths(pathIn(named.get('routePrefix')), pathIn(template)) : usualPath
        // `/books/{id}.{_format}` becomes `/books/{id}`.
        const path = place.replace(formats, '')
        router.add({
          is: 'route',
          route: {
            method: plainTextOf(said.get('method')) ?? method,
            path,
            module,
            line: code.line,
            handlers: [outside(`api-platform.${verb}`)],
            // The operation stands before the resource, because `readOperation` takes the first
            // that has an option.
            read: (reading) => readOperation(reading, { code, module }, verb, [said, named]),
          },
        })
      }
    }
  }
}

/**
 * One operation as a file of settings tells it, in the same shape for XML and YAML. `owner` is a
 * short name or a whole class name, and `line` is 1 for YAML, where places aren't kept.
 */
interface Described {
  prefix: string
  owner: string
  verb: string
  template: string | undefined
  line: number
}

/** `<operation class="ApiPlatform\\Metadata\\Get" uriTemplate="/books/{id}">` within a `<resource>` */
function describedInXml(text: string): Described[] {
  // Tags come in the order of the text, so this holds the attributes of the last `<resource>`
  // before an operation. What the operation doesn't say is taken from there.
  let owner: Record<string, string> = {}
  return Array.from(text.matchAll(/<(resource|operation)\b([^>]*)>/g)).flatMap((match) => {
    const said = attributesIn(match[2]!)
    if (match[1] === 'resource') owner = said
    const verb = said.class?.split('\\').at(-1) ?? ''
    if (match[1] === 'resource' || !verbs[verb]) return []
    const line = text.slice(0, match.index).split('\n').length
    const template = said.uriTemplate ?? owner.uriTemplate
    const prefix = said.routePrefix ?? owner.routePrefix ?? ''
    return [{ prefix, owner: owner.shortName ?? owner.class ?? '', verb, template, line }]
  })
}

/** `resources: { App\\Entity\\Book: { operations: { ApiPlatform\\Metadata\\Get: ~ } } }` */
const describedInYaml = (text: string): Described[] =>
  Object.entries(recordOf(settingsIn(text).resources)).flatMap(([type, about]) => {
    const { operations, shortName } = recordOf(about)
    return Object.entries(recordOf(operations)).flatMap(([name, said]): Described[] => {
      // The key may be a name of its own if `class` says which operation it is.
      const verb = String(recordOf(said).class ?? name)
        .split('\\')
        .at(-1)!
      // Spread last, what the operation says replaces what its resource says.
      const { uriTemplate, routePrefix } = { ...recordOf(about), ...recordOf(said) }
      const template = typeof uriTemplate === 'string' ? uriTemplate : undefined
      const prefix = typeof routePrefix === 'string' ? routePrefix : ''
      return verbs[verb] ? [{ prefix, owner: String(shortName ?? type), verb, template, line: 1 }] : []
    })
  })

/**
 * Wants a folder of that name: `config/api_platform/Book.xml` fits,
 * `config/packages/api_platform.yaml` doesn't. The ending it captures chooses the reader.
 */
const describes =
  /(?:^|\/)config\/(?:[\w-]+\/)*api_(?:platform|resources?)\/(?:[\w-]+\/)*[\w-]+\.(xml|ya?ml)$/

/** Resources may be described in files of settings, away from their classes. */
export function addDescribed(tracer: Tracing, style: PathStyle): void {
  const router = entityRouter(tracer, style)
  for (const [path, text] of tracer.program.settings) {
    const kind = describes.exec(path)?.[1]
    if (!kind || /(?:^|\/)(?:tests?|fixtures)\//i.test(path)) continue
    // An empty module that stands for the file of settings, so that the route has a place to point
    // to.
    const module = moduleOf(path, 'php', { space: '', imports: [], body: [] })
    for (const { prefix, owner, verb, template, line } of kind === 'xml'
      ? describedInXml(text)
      : describedInYaml(text)) {
      const [method, isItem] = verbs[verb]!
      // `%shop.model.country.class%` is a class that a setting may replace.
      const name = owner
        .replace(/\.class%$/, '')
        .split(/[\\.]/)
        .at(-1)!
      const start = `/${placeOf(name, hasDashes(tracer) ? '-' : '_')}`
      // The class isn't read here, so its key is taken to be `id`.
      const own = template ?? (isItem ? `${start}/{id}` : start)
      // An empty prefix stays empty, and `admin` becomes `/admin`.
      const place = joinPaths(prefix && `/${prefix.replace(/^\//, '')}`, own).replace(formats, '')
      const handlers = [outside(`api-platform.${verb}`)]
      const read = ({ contract }: Reading) => contract.gaps.add('auth-unknown')
      router.add({ is: 'route', route: { method, path: place, module, line, handlers, read } })
    }
  }
}

/** Those in a list; before version 3 there were two, with names as keys or as items. */
function operationsIn(named: Named): Operation[] | undefined {
  // Undefined means that the resource says nothing of its operations, which lets `addResources`
  // fall back to others; an empty list means that it has none.
  const listed = named.get('operations')
  if (listed)
    return [...itemsOf(listed), ...valuesOf(listed)].flatMap((one) =>
      one.is === 'outside' && one.path === operation ? [one.data as Operation] : [],
    )
  const older = ['itemOperations', 'collectionOperations'].flatMap((key) => {
    const said = named.get(key)
    if (!said) return []
    const isItem = key === 'itemOperations'
    const one = (name: string, about: Value | undefined): Operation => {
      const own: Named = about?.is === 'object' ? about.members : new Map()
      // `'publish' => ['method' => 'PATCH']` is a `Patch`: the method counts before the name.
      const verb = (plainTextOf(own.get('method')) ?? name).toLowerCase()
      const called =
        verb === 'get' && !isItem ? 'GetCollection' : verb.replace(/^./, (first) => first.toUpperCase())
      // A name that is no verb, without a method, is taken for reading: one thing among items, the
      // list otherwise.
      return { verb: verbs[called] ? called : isItem ? 'Get' : 'GetCollection', named: own }
    }
    // `['get', 'delete']` has only names, `['get' => ['path' => '/x']]` has options too; one list
    // may mix both.
    const names = itemsOf(said).flatMap((item) => plainTextOf(item) ?? [])
    const members = oneOf(said)
    return [
      ...names.map((name) => one(name, undefined)),
      ...(members.is === 'object' ? [...members.members].map(([name, about]) => one(name, about)) : []),
    ]
  })
  return named.has('itemOperations') || named.has('collectionOperations') ? older : undefined
}

/**
 * Operations may have names as keys, `['latest' => new Get()]`, which `itemsOf` alone is not
 * relied on to give.
 */
const valuesOf = (value: Value): Value[] => {
  const one = oneOf(value)
  return one.is === 'object' ? [...one.members.values()] : []
}
