/*
 * Finds the repository interfaces of a program and adds the routes that Spring Data REST would
 * answer for them. `serveRepositories` first collects all that are shown, then `addRepository`
 * gives each its list, item and search routes, minus those whose methods are hidden. A route's
 * contract is only filled in when its `read` callback runs, and by then the set of served entities
 * is complete, which `resourceOf` needs to tell links from nested objects.
 */
import type { FunctionCode, Type, TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import { isTrue, type Module, type Typed, unknown } from '../../program/values'
import { schemasOf } from '../../types/schemas'
import { Marks } from '../marks'
import { pluralOf } from '../plural'
import { joinPaths, type Reading, type Router } from '../routes'
import { annotated } from './filter-outcomes'
import { noteJson } from './json-habits'
import { withoutComments } from './packages'
import { settingNamed, withSettings } from './settings'
import { collectionOf, resourceOf } from './spring-data-resources'

// Spring Data REST answers for the repositories of a program without any code: `/people`, `/people/{id}`, `/people/search/…`.

const repositories =
  'Repository JpaRepository CrudRepository ListCrudRepository PagingAndSortingRepository ListPagingAndSortingRepository MongoRepository Neo4jRepository'.split(
    ' ',
  )

interface Stored {
  entity: Type | undefined
  /** The type of what tells one from another. */
  key: Type | undefined
  /** Its rows come in pages. */
  hasPages: boolean
}

/** What a repository is for; through interfaces of the program's own, too. */
function storedIn(
  tracer: Tracing,
  type: TypeCode,
  module: Module,
  bound?: Typed['bound'],
): Stored | undefined {
  for (const base of type.bases) {
    if (base.is !== 'named') continue
    const of = tracer.meanings.of({ type: base, module, bound })
    const [entity, key] = base.of
    // The type arguments count by position: `JpaRepository<Car, Long>` stores `Car` under a
    // `Long`. The plain, `Crud` and `ListCrud` kinds have no pages; the others in the list do.
    if (of.is === 'foreign' && repositories.includes(of.name))
      return { entity, key, hasPages: !/^(?:(?:List)?Crud)?Repository$/.test(of.name) }
    // The comparison keeps an interface whose base resolves to itself from recursing without end.
    const inherited =
      of.is === 'defined' && of.code !== type ? storedIn(tracer, of.code, of.module, of.bound) : undefined
    if (of.is !== 'defined' || !inherited) continue
    // The inner call may only know a type variable. With `Base<T> extends JpaRepository<T, Long>`
    // and `CarRepo extends Base<Car>` it returns `T`, which `bound` turns into `Car` here.
    const said = inherited.entity
    return { ...inherited, entity: said?.is === 'named' ? (of.bound.get(said.name)?.type ?? said) : said }
  }
  return undefined
}

/** `@RestResource(exported = false)`, above a repository or one of its methods */
const isHidden = (marks: Marks, one: TypeCode | FunctionCode): boolean => {
  // A mark that doesn't mention `exported` hides nothing, as the annotation may be there just for
  // a path.
  const mark = marks.find(one, 'RepositoryRestResource', 'RestResource')
  return (
    mark !== undefined &&
    marks.named(mark, 'exported') !== undefined &&
    !isTrue(marks.named(mark, 'exported'))
  )
}

/** Only programs that are built with it have such operations; some want them for marked repositories alone. */
const isUsed = ({ settings }: Tracing['program']): boolean =>
  [...settings].some(
    ([path, text]) =>
      /(?:pom\.xml|\.gradle(?:\.kts)?)$/.test(path) && /\bdata-rest\b/.test(withoutComments(text)),
  )

/**
 * Adds what is answered for all repositories.
 * @param secure notes who may ask for an operation
 */
export function serveRepositories(
  tracer: Tracing,
  makeRouter: (module: Module) => Router,
  secure: (reading: Reading) => void,
): void {
  if (!isUsed(tracer.program)) return
  const { program } = tracer
  // Only files with such names are loaded as modules, for example `CarRepository.java` or
  // `CarDao.java`.
  const paths = program.paths.filter((path) => /(?:Repositor\w+|Repo|Dao|DAO)\.java$/.test(path))
  const served = paths
    .flatMap((path) => program.module(path) ?? [])
    .flatMap((module) =>
      [...module.types.values()].flatMap(({ code }) => servedBy(tracer, code, module) ?? []),
    )
  // Has to cover all repositories before any route is read: the `owner` of a `Car` is an address
  // only if `Person` is served as well. Hidden repositories are already gone from it, so their
  // entities don't count.
  const entities = new Set(served.map(({ entity }) => entity.name))
  for (const one of served) addRepository(tracer, one, entities, () => makeRouter(one.module), secure)
}

interface Served {
  type: TypeCode
  module: Module
  entity: Extract<Type, { is: 'named' }>
  key: Type | undefined
  hasPages: boolean
}

function servedBy(tracer: Tracing, type: TypeCode, module: Module): Served | undefined {
  const marks = new Marks(tracer, module, type)
  // Others build on that one.
  if (type.sort !== 'interface' || marks.find(type, 'NoRepositoryBean')) return undefined
  const { entity, key, hasPages = false } = storedIn(tracer, type, module) ?? {}
  const strategy = settingNamed(tracer.program, 'spring.data.rest.detection-strategy', module.path)
  const isMarked = marks.find(type, 'RepositoryRestResource') !== undefined
  // With the strategy `annotated` a repository needs the mark to be shown. Otherwise it is shown
  // unless it is hidden, and `exported = false` wins in both cases.
  const isShown = !isHidden(marks, type) && (isMarked || !/annotated/i.test(strategy ?? ''))
  return entity?.is === 'named' && isShown ? { type, module, entity, key, hasPages } : undefined
}

function addRepository(
  tracer: Tracing,
  { type, module, entity, key, hasPages }: Served,
  entities: ReadonlySet<string>,
  makeRouter: () => Router,
  secure: (reading: Reading) => void,
): void {
  const marks = new Marks(tracer, module, type)
  const mark = marks.find(type, 'RepositoryRestResource')
  const base = settingNamed(tracer.program, 'spring.data.rest.base-path', module.path) ?? ''
  // Only the first letter is lowered, so `ShopItem` goes into the plural as `shopItem`. Path and
  // `rel` fall back to this separately: a `path` in the mark leaves `rel` as it is.
  const usual = pluralOf(entity.name[0]!.toLowerCase() + entity.name.slice(1))
  const path = joinPaths(withSettings(tracer.program, base, module.path), marks.text(mark, 'path') ?? usual)
  const rel = marks.text(mark, 'collectionResourceRel') ?? usual
  const router = makeRouter()
  const typed: Typed = { type: entity, module }
  const hidden = type.methods.filter((one) => isHidden(marks, one)).map(({ name }) => name)
  // One hidden method is enough to switch an operation off: a hidden `deleteById` takes away
  // `DELETE`, a hidden `saveAll` all three ways of writing.
  const isOff = (names: RegExp) => hidden.some((one) => names.test(one))
  // Operations without code point to the line of the interface; search methods pass their own line
  // and code, and that code is what `read` later tells them by.
  const add = (method: string, own: string, line = type.line, code?: FunctionCode) =>
    router.add({
      is: 'route',
      route: {
        method,
        path: joinPaths(path, own),
        module,
        line,
        handlers: [unknown],
        read: (reading) => {
          read(reading, { typed, key, entities, rel, hasPages, isList: own === '' }, code)
          // Filed under the tracer and not under the route, so it is set again at each reading,
          // before `secure` is called.
          annotated.set(tracer, { method: code?.marks ?? [], type: type.marks })
          secure(reading)
        },
      },
    })
  if (!isOff(/^findAll$/)) add('GET', '')
  if (!isOff(/^findById$/)) add('GET', '{id}')
  if (!isOff(/^save/))
    for (const [method, own] of [
      ['POST', ''],
      ['PUT', '{id}'],
      ['PATCH', '{id}'],
    ])
      add(method!, own!)
  if (!isOff(/^delete/)) add('DELETE', '{id}')
  for (const method of type.methods) {
    if (
      !/^(?:find|read|get|query|search|stream|count|exists)\w*By|^find/.test(method.name) ||
      hidden.includes(method.name)
    )
      continue
    // These two are the list and the item above. The match is exact, so `findAllByColor` still
    // becomes a search.
    if (/^find(?:All|ById)$/.test(method.name)) continue
    const own = marks.text(marks.find(method, 'RestResource'), 'path') ?? method.name
    add('GET', `search/${own}`, method.line, method)
  }
}

interface About {
  typed: Typed
  key: Type | undefined
  /** All that have an address. */
  entities: ReadonlySet<string>
  /** What many of them are called. */
  rel: string
  hasPages: boolean
  /**
   * True for the bare path of the repository, hence for `POST` as well as for the `GET` of the
   * list.
   */
  isList: boolean
}

const nameOf = (type: Type | undefined) => (type?.is === 'named' ? type.name : '')

function read(reading: Reading, about: About, code?: FunctionCode): void {
  const { contract, tracer, route } = reading
  const { typed, key, entities, rel, hasPages, isList } = about
  contract.isFollowed = true
  noteJson(tracer, route.module.path)
  const { written, sent, isUnclear } = resourceOf(tracer, typed, entities)
  // Only item routes have `{id}` in their path; if the key's type is unknown, nothing is said
  // about it.
  if (!isList && !code && key)
    contract.path.get('id').schema = schemasOf(tracer).inAddress({ type: key, module: route.module })
  const mediaType = 'application/hal+json'
  const notePage = () => {
    for (const name of ['page', 'size']) contract.query.get(name).schema = { type: 'integer' }
    contract.query.get('sort').schema = { type: 'array', items: { type: 'string' } }
  }
  // The reply to `DELETE` is an empty `204`, so an unclear entity leaves no gap there.
  if (isUnclear && contract.method !== 'DELETE') contract.gaps.add('response-schema-unknown')
  // Of the methods added above, this fits `POST`, `PUT` and `PATCH`. The last may send just some
  // of the properties, so its schema is made partial.
  if (/^P/.test(contract.method))
    contract.bodyAs('application/json').schema =
      contract.method === 'PATCH' ? schemasOf(tracer).partial(sent) : sent
  // `POST` has to be tested before `isList`, which is true for it, too, or it would be answered
  // like a listing.
  if (contract.method === 'DELETE') contract.reply({ status: '204' })
  else if (contract.method === 'POST') contract.reply({ status: '201', schema: written, mediaType })
  else if (!code && isList) {
    if (hasPages) notePage()
    contract.reply({ status: '200', schema: collectionOf(rel, written, hasPages), mediaType })
  } else if (!code) contract.reply({ status: '200', schema: written, mediaType })
  else {
    const marks = new Marks(tracer, typed.module)
    // `Pageable` stands for three query parameters instead of one with its own name, and `Sort`
    // adds none here. Others go by their `Param` mark, then by their name in the code.
    for (const one of code.parameters) {
      if (nameOf(one.type) === 'Pageable') notePage()
      else if (nameOf(one.type) !== 'Sort')
        contract.query.get(marks.text(marks.find(one, 'Param')) ?? one.name).schema = one.type
          ? schemasOf(tracer).inAddress({ type: one.type, module: route.module })
          : { type: 'string' }
    }
    const returns = nameOf(code.returns)
    // Containers are told by name alone: `List<Car>` gives a collection, `Page<Car>` one with page
    // counts, `Optional<Car>` or `Car` a single resource, and something like `long` the schema of
    // its own type.
    const isMany = /^(?:List|Set|Collection|Iterable|Stream|Page|Slice)$/.test(returns)
    if (isMany)
      contract.reply({ status: '200', schema: collectionOf(rel, written, returns === 'Page'), mediaType })
    else if (returns === 'Optional' || entities.has(returns))
      contract.reply({ status: '200', schema: written, mediaType })
    else if (code.returns)
      contract.reply({ status: '200', typed: { type: code.returns, module: route.module }, mediaType })
  }
  // `PUT` adds what isn't there.
  if (!isList && !code && contract.method !== 'PUT') contract.reply({ status: '404' })
}
