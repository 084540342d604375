import type { FunctionCode, Type, TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import { isTrue, type Module, type Typed, unknown } from '../../program/values'
import { Marks } from '../marks'
import { pluralOf } from '../plural'
import { joinPaths, type Reading, type Router } from '../routes'
import { annotated } from './filter-outcomes'
import { settingNamed, withSettings } from './settings'

// Spring Data REST answers for the repositories of a program without any code: `/people`, `/people/{id}`, `/people/search/…`.

const repositories =
  'Repository JpaRepository CrudRepository ListCrudRepository PagingAndSortingRepository ListPagingAndSortingRepository MongoRepository Neo4jRepository'.split(
    ' ',
  )

/** The types that a repository is for; through interfaces of the program's own, too. */
function storedIn(tracer: Tracing, type: TypeCode, module: Module, bound?: Typed['bound']): Type | undefined {
  for (const base of type.bases) {
    if (base.is !== 'named') continue
    const of = tracer.meanings.of({ type: base, module, bound })
    const [entity] = base.of
    if (of.is === 'foreign' && repositories.includes(of.name)) return entity
    const inherited =
      of.is === 'defined' && of.code !== type && storedIn(tracer, of.code, of.module, of.bound)
    if (inherited)
      return inherited.is === 'named' ? (of.bound.get(inherited.name)?.type ?? inherited) : inherited
  }
  return undefined
}

/** `@RestResource(exported = false)`, above a repository or one of its methods */
const isHidden = (marks: Marks, one: TypeCode | FunctionCode): boolean => {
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
    ([path, text]) => /(?:pom\.xml|\.gradle(?:\.kts)?)$/.test(path) && /\bdata-rest\b/.test(text),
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
  const paths = program.paths.filter((path) => /(?:Repositor\w+|Repo|Dao|DAO)\.java$/.test(path))
  for (const module of paths.flatMap((path) => program.module(path) ?? [])) {
    for (const { code } of module.types.values())
      addRepository(tracer, code, module, () => makeRouter(module), secure)
  }
}

function addRepository(
  tracer: Tracing,
  type: TypeCode,
  module: Module,
  makeRouter: () => Router,
  secure: (reading: Reading) => void,
): void {
  const marks = new Marks(tracer, module, type)
  // Others build on that one.
  if (type.sort !== 'interface' || marks.find(type, 'NoRepositoryBean')) return
  const entity = storedIn(tracer, type, module)
  const strategy = settingNamed(tracer.program, 'spring.data.rest.detection-strategy', module.path)
  const mark = marks.find(type, 'RepositoryRestResource')
  if (entity?.is !== 'named' || isHidden(marks, type) || (!mark && /annotated/i.test(strategy ?? ''))) return
  const base = settingNamed(tracer.program, 'spring.data.rest.base-path', module.path) ?? ''
  const path = joinPaths(
    withSettings(tracer.program, base, module.path),
    marks.text(mark, 'path') ?? pluralOf(entity.name[0]!.toLowerCase() + entity.name.slice(1)),
  )
  const router = makeRouter()
  const typed: Typed = { type: entity, module }
  const hidden = type.methods.filter((one) => isHidden(marks, one)).map(({ name }) => name)
  const isOff = (names: RegExp) => hidden.some((one) => names.test(one))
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
          read(reading, typed, code)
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
    if (/^find(?:All|ById)$/.test(method.name)) continue
    const own = marks.text(marks.find(method, 'RestResource'), 'path') ?? method.name
    add('GET', `search/${own}`, method.line, method)
  }
}

function read({ contract, tracer }: Reading, typed: Typed, code?: FunctionCode): void {
  contract.isFollowed = true
  if (code) {
    const marks = new Marks(tracer, typed.module)
    for (const one of code.parameters)
      contract.query.get(marks.text(marks.find(one, 'Param')) ?? one.name).schema = { type: 'string' }
  }
  if (/^P/.test(contract.method)) contract.bodyAs('application/json').typed = typed
  const status = contract.method === 'POST' ? '201' : contract.method === 'DELETE' ? '204' : '200'
  // What answers add to an entity, and which of its fields become links, depends on the other repositories.
  if (status !== '204') contract.gaps.add('response-schema-unknown')
  contract.reply({ status, ...(status !== '204' && !code && contract.method !== 'GET' && { typed }) })
}
