import { type JsonObject, listOf, recordOf } from '../../../base/record'
import { listOperations } from '../../../openapi/path-item'
import type { Argument, Expression, FunctionCode, Mark, Parameter, TypeCode } from '../../code'
import { foldersAbove, joined } from '../../program/links/paths'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import type { Module } from '../../program/values'
import { joinPaths } from '../routes'
import { documentAt } from './documents'
import { noteModels, notePromise, type PromisedOperation, resolved, signInsIn } from './promised-answers'

// Many programs have their interfaces made from an OpenAPI document when they are built: `class Pets implements PetsApi`
// gets its addresses from there.

interface Place {
  from: string
  name: string
  isOptional: boolean
}

interface Promised {
  /** What the interface may be called that promises it. */
  types: readonly string[]
  method: string
  path: string
  /** Where each parameter comes from, by the name that the code has for it. */
  places: ReadonlyMap<string, Place>
  hasBody: boolean
  /** The type of a body whose fields are parameters: a form. */
  form: string | undefined
  /** What all addresses of the document begin with. */
  base: string
  /** The package that the build puts the interfaces into, if it says one for each document. */
  space: string
  operation: PromisedOperation
}

/** How a framework writes what the document says. */
export interface ContractWords {
  verb(method: string, path: string, form?: string): Mark[]
  place: Record<string, string>
  body?: string
  /** What the framework hands over besides. */
  rest?: string
}

/** A name as code has it, whatever stands between its parts. */
const plain = (name: string) => name.replace(/[^\p{L}\d]/gu, '').toLowerCase()

/** `<inputSpec>${basedir}/src/main/resources/pets.yaml</inputSpec>`, `inputSpec.set("$rootDir/spec/pets.yaml")` */
const named = /\binputSpec\b[^"<>]{0,200}?["'>]([^"'<>\n]*\.(?:ya?ml|json))["'<]/g

/** `inputSpec = specFile`, `<inputSpec>${spec.file}</inputSpec>`: another line says which that is. */
const byName = /\binputSpec\b(?:\.set\(|[\s=>"(])*\$?\{?([A-Za-z][\w.-]*)/g

/** `generatorName = "java"` makes a client for somebody else's API. */
const makesClient =
  /\bgeneratorName\b[^"'<>\n]*["'>]\s*(?:java|kotlin|python|go|csharp|(?:typescript|javascript)[\w-]*)\s*["'<]/

const withoutClients = (build: string): string =>
  build
    .split(/(?=^[ \t]*(?:tasks?\b|<execution>))/m)
    .filter((part) => !makesClient.test(part))
    .join('')

function* namesIn(build: string): Generator<string> {
  for (const [, said = ''] of build.matchAll(named)) yield said
  for (const name of new Set(Array.from(build.matchAll(byName), ([, name]) => name!))) {
    const own = name.replaceAll('.', '\\.')
    const said = new RegExp(`(?<![\\w.])${own}\\s*[=>][^\\n<]{0,200}?["'>]?([^"'<>\\s]+\\.(?:ya?ml|json))\\b`)
    const [, file] = said.exec(build) ?? []
    if (file) yield file
  }
}

/** Where the build says it, or the document itself, what stands in `{basePath}` of its first server is known. */
function placed(document: JsonObject, build: string): JsonObject {
  const [server] = listOf(document.servers).map(recordOf)
  if (typeof server?.url !== 'string') return document
  const url = server.url.replace(/\{([\w-]+)\}/g, (whole, name) => {
    // `serverVariables.put("basePath", "api/shop")`
    const said = new RegExp(
      `\\bserverVariables\\b[^;]{0,200}?["'<]${name}["'>][\\s,]*(?:to\\s+)?["']?([\\w./-]+)`,
    )
    return said.exec(build)?.[1] ?? String(recordOf(recordOf(server.variables)[name]).default ?? whole)
  })
  return { ...document, servers: [{ ...server, url }] }
}

/** A script may put the name of a document together with that of its folder: `specs.file("pets.yaml")`. */
const foldersIn = (script: string): string[] => [
  '',
  ...[...script.matchAll(/["']([\w.-]+(?:\/[\w.-]+)+)\/?["']|\bdir\(["']([\w.-]+)["']/g)].map(
    ([, path, folder]) => `${path ?? folder}/`,
  ),
]

/** `<javaPackage>shop.v2</javaPackage>` beside the document */
function spaceBeside(build: string, said: string): string {
  const at = build.indexOf(said)
  const around = build.slice(build.lastIndexOf('<configuration', at), build.indexOf('</configuration', at))
  return /<(?:javaPackage|apiPackage)>\s*([\w.]+)/.exec(around)?.[1] ?? ''
}

/** The documents that a build makes code from, with the files that they stand in. */
function* documentsOf(
  tracer: Tracing,
): Generator<[file: string, document: JsonObject, space: string, ending: string]> {
  const { program } = tracer
  const read = (path: string) => program.excerpt(path, 1, 1)
  const known = new Set<string>()
  for (const [build, text] of program.settings) {
    if (!/(?:^|\/)(?:pom\.xml|build\.gradle(?:\.kts)?)$/.test(build)) continue
    for (const said of namesIn(withoutClients(text))) {
      const own = said.replace(/^\$(?:\{[^}]*\}|\w+)\/?|^\//, '')
      const path = [...foldersAbove(build)]
        .flatMap((folder) => foldersIn(text).flatMap((one) => joined(folder, one + own) ?? []))
        .find((one) => !known.has(one) && read(one))
      if (!path) continue
      known.add(path)
      const [, ending = ''] = /\bmodelNameSuffix\b[^\w\n]+(\w+)/.exec(text) ?? []
      yield [path, placed(documentAt(tracer, path), text), spaceBeside(text, said), ending]
    }
  }
}

/** The fields of a form, of which code gets each as a parameter. */
function formOf(tracer: Tracing, file: string, operation: JsonObject): { form?: string; fields: Place[] } {
  const body = resolved(tracer, { file, value: recordOf(operation.requestBody) })
  const content = recordOf(body.value.content)
  const form = Object.keys(content).find((one) =>
    /^(?:application\/x-www-form-urlencoded|multipart\/)/.test(one),
  )
  if (form === undefined || Object.keys(content).length > 1) return { fields: [] }
  const fieldsOf = (schema: unknown, home: string, isWhole: boolean): Place[] => {
    const { file, value } = resolved(tracer, { file: home, value: recordOf(schema) })
    const [all, some] = [value.allOf, value.oneOf ?? value.anyOf].map(listOf)
    return [
      ...Object.keys(recordOf(value.properties)).map((name) => ({
        from: 'form',
        name,
        isOptional: !isWhole || !listOf(value.required).includes(name),
      })),
      ...all!.flatMap((one) => fieldsOf(one, file, isWhole)),
      ...some!.flatMap((one) => fieldsOf(one, file, false)),
    ]
  }
  return { form, fields: fieldsOf(recordOf(content[form]).schema, body.file, true) }
}

function* promisedIn(
  tracer: Tracing,
  file: string,
  document: JsonObject,
  space: string,
): Generator<[string, Promised]> {
  const server = recordOf((document.servers as unknown[] | undefined)?.[0]).url ?? document.basePath ?? ''
  // The interfaces themselves stand below that.
  const root = String(recordOf(document.paths)['x-codegen-contextRoot'] ?? '')
  const base = String(server).replace(/^[^/]*\/\/[^/]*|\/$/g, '')
  for (const [path, item] of Object.entries(recordOf(document.paths))) {
    const { file: home, value: whole } = resolved(tracer, { file, value: recordOf(item) })
    for (const [method, operation] of listOperations(whole)) {
      const parameters = [whole.parameters, operation.parameters].flatMap((one) =>
        Array.isArray(one) ? one : [],
      )
      const places = new Map(
        parameters.map((one) => {
          const { name, in: from, required } = resolved(tracer, { file: home, value: recordOf(one) }).value
          return [
            plain(String(name)),
            { from: String(from), name: String(name), isOptional: required !== true },
          ]
        }),
      )
      const { form, fields } = formOf(tracer, home, operation)
      for (const one of fields) places.set(plain(one.name), one)
      const hasBody =
        (operation.requestBody !== undefined && fields.length === 0) ||
        [...places.values()].some(({ from }) => from === 'body')
      const id = operation.operationId ?? `${path}${method}`
      const first = path.split('/')[1] ?? ''
      const owner = typeName(String((operation.tags as unknown[] | undefined)?.[0] ?? first))
      const types = [`${owner}Api`, `${owner}ApiService`, `${typeName(first)}Resource`]
      const about = {
        path: joinPaths(root, path),
        places,
        base,
        hasBody,
        form: fields.length > 0 ? form : undefined,
        types,
        space,
        operation: { file: home, value: operation, signIns: signInsIn(tracer, file, path, operation) },
      }
      yield [plain(String(id)), { method: method.toUpperCase(), ...about }]
    }
  }
}

const typeName = (words: string) =>
  words
    .split(/[^\p{L}\d]+/u)
    .map((one) => one.charAt(0).toUpperCase() + one.slice(1))
    .join('')

/** By the names of their methods, which several documents may have. */
const promisedOf = once((tracer: Tracing): ReadonlyMap<string, readonly Promised[]> => {
  const all = new Map<string, Promised[]>()
  const documents = [...documentsOf(tracer)]
  noteModels(tracer, new Map(documents.map(([file, , , ending]) => [file, ending])))
  for (const [file, document, space] of documents)
    for (const [name, one] of promisedIn(tracer, file, document, space))
      all.set(name, [one, ...(all.get(name) ?? [])])
  return all
})

/** The files whose types keep such promises: they need name nothing of the framework. */
export function* keepingContracts(tracer: Tracing): Generator<Module> {
  const names = [...promisedOf(tracer).values()].flat().flatMap(({ types }) => types)
  for (const name of new Set(names)) yield* tracer.program.building('java', name)
}

const text = (value: string): Expression => ({ is: 'text', value })

/** `SortOrderDto sortOrderDto` may be called like its type. */
const placeOf = ({ places }: Pick<Promised, 'places'>, { name }: Parameter): Place | undefined =>
  places.get(plain(name)) ?? places.get(plain(name).replace(/dto$/i, ''))

/**
 * What the parameters of a method stand for that have other names than the document says: required ones come first, and
 * the body after those in the address.
 */
function inOrderOf({ places, hasBody }: Promised, { parameters }: FunctionCode): (Place | 'body')[] {
  const named = new Set(parameters.map((one) => placeOf({ places }, one)))
  const left = [...places.values()].filter((one) => !named.has(one) && one.from !== 'body')
  const needed = left.filter(({ isOptional }) => !isOptional)
  return [...needed, ...(hasBody ? ['body' as const] : []), ...left.filter(({ isOptional }) => isOptional)]
}

/** `ServerWebExchange exchange`: no document speaks of it. */
const isGiven = ({ type }: Parameter): boolean =>
  type?.is === 'named' &&
  /(?:Exchange|Servlet(?:Request|Response)|Context|Principal|Headers|UriInfo)$/.test(type.name)

/** A class with the marks that its interface has, where only the build makes that; undefined for all others. */
export function withContract(
  tracer: Tracing,
  type: TypeCode,
  module: Module,
  { verb, place, body, rest }: ContractWords,
): { type: TypeCode; base: string } | undefined {
  const made = type.bases.flatMap((base) =>
    base.is === 'named' &&
    /(?:Api(?:Delegate|Service)?|Resource)$/.test(base.name) &&
    tracer.meanings.of({ type: base, module }).is === 'foreign'
      ? [base.name]
      : [],
  )
  if (made.length === 0 || type.sort !== 'class') return undefined
  const all = promisedOf(tracer)
  const { imports } = module.code
  const spaces = imports.flatMap(({ local, from }) => (made.includes(local) || local === '*' ? [from] : []))
  const isOfOther = made.every((name) => name.endsWith('Resource'))
  const meant = (name: string) => {
    const own = all.get(plain(name)) ?? []
    // Several documents may have an operation of that name.
    const ofType = own.find(({ types }) => types.some((one) => made.includes(one)))
    return (
      own.find((one) => one.space && spaces.some((from) => `${from}.`.startsWith(`${one.space}.`))) ??
      (isOfOther ? undefined : (ofType ?? own[0]))
    )
  }
  const words = [...Object.values(place), body, rest]
  let base: string | undefined
  const methods = type.methods.map((code): FunctionCode => {
    const promised = meant(code.name)
    if (!promised) return code
    base ??= promised.base
    const others = inOrderOf(promised, code)
    const parameters = code.parameters.map((parameter) => {
      const own = placeOf(promised, parameter)
      const next = own || isGiven(parameter) ? undefined : others.shift()
      const said = own ?? (next === 'body' ? undefined : next)
      const name = said ? place[said.from] : next === 'body' ? body : rest
      const args: Argument[] = said ? [{ value: text(said.name) }] : []
      if (said?.isOptional) args.push({ name: 'required', value: { is: 'constant', value: false } })
      const isSaid = parameter.marks.some((mark) => words.includes(mark.name))
      return name && !isSaid
        ? { ...parameter, marks: [...parameter.marks, { name, args, line: code.line }] }
        : parameter
    })
    const { method, path, form, operation } = promised
    return {
      ...code,
      parameters,
      marks: [...code.marks, ...notePromise(verb(method, path, form), operation)],
    }
  })
  return base === undefined ? undefined : { type: { ...type, methods }, base }
}

/** A mark that says one thing. */
export const saying = (name: string, value?: string): Mark => ({
  name,
  args: value === undefined ? [] : [{ value: text(value) }],
  line: 0,
})
