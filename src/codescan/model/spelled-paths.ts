import { canonicalJson } from '../../base/canonical-json'
import { isRecord, type JsonObject } from '../../base/record'
import { type OpenApiDocument, type PathItem, setMember } from '../../openapi/document'
import { listOperations, withOperation } from '../../openapi/path-item'
import { templateNames } from '../../openapi/path-template'
import { dereference, isReference } from '../../openapi/references/resolve-reference'

/** Where only the names of variables in a path have changed, it is the same path. */
export const pathShape = (path: string): string => path.replace(/\{[^}]*\}/g, '{}')

export type Paths = Record<string, PathItem>

/** The paths of all three, each as the user spells it where he has renamed its variables, else as the code does now. */
export function inOneSpelling(
  ...documents: [OpenApiDocument, OpenApiDocument, OpenApiDocument]
): [Paths, Paths, Paths] {
  const [ours, theirs, before] = documents.map(spellings) as [Spellings, Spellings, Spellings]
  return documents.map((document) => {
    const paths: Paths = {}
    for (const [path, item] of Object.entries(document.paths ?? {})) {
      const shape = pathShape(path)
      const [own, old] = [ours.get(shape), before.get(shape)]
      const wanted = own && own !== old ? own : theirs.get(shape)
      // Two of one shape are told apart by these names alone.
      const isClear = [ours, theirs, before].every((each) => each.get(shape) !== null)
      if (wanted && isClear) setMember(paths, wanted, withVariables(item, path, wanted))
      else setMember(paths, path, item)
    }
    return paths
  }) as [Paths, Paths, Paths]
}

/** A path as this document spells it, if it has it at all. */
export function spelledAs(document: Pick<OpenApiDocument, 'paths'>): (path: string) => string {
  const own = spellings(document)
  return (path) => (Object.hasOwn(document.paths ?? {}, path) ? path : (own.get(pathShape(path)) ?? path))
}

/** The path of each shape; null where there are several. */
type Spellings = Map<string, string | null>

function spellings({ paths = {} }: Pick<OpenApiDocument, 'paths'>): Spellings {
  const found: Spellings = new Map()
  for (const path of Object.keys(paths)) {
    const shape = pathShape(path)
    found.set(shape, found.has(shape) ? null : path)
  }
  return found
}

/** The paths with the parameters themselves where references to them stand, and the way back for those that are still the same. */
export function withoutReferences(document: OpenApiDocument) {
  const references = new Map<string, unknown>()
  const keyFor = (path: string, parameter: unknown) => `${pathShape(path)} ${canonicalJson(parameter)}`
  const paths = changeParameters(document.paths, (parameter, path) => {
    const found = isReference(parameter) ? dereference(parameter, document) : undefined
    if (!isRecord(found)) return parameter
    references.set(keyFor(path, found), parameter)
    return found
  })
  const asReferences = (merged: Paths) =>
    references.size === 0
      ? merged
      : changeParameters(merged, (parameter, path) => references.get(keyFor(path, parameter)) ?? parameter)
  return { paths, asReferences }
}

type Change = (parameter: unknown, path: string) => unknown

function changeParameters(paths: Paths = {}, change: Change): Paths {
  const changed: Paths = {}
  for (const [path, item] of Object.entries(paths)) {
    setMember(changed, path, isRecord(item) ? withParameters(item, (each) => change(each, path)) : item)
  }
  return changed
}

/** A path with each parameter changed, its operations' included; one that becomes undefined goes. */
function withParameters(item: PathItem, change: (parameter: unknown) => unknown): PathItem {
  const changed = <Part extends JsonObject>(part: Part): Part => {
    const { parameters, ...rest } = part
    if (!Array.isArray(parameters) || parameters.length === 0) return part
    const left = parameters.map(change).filter((one) => one !== undefined)
    return left.length > 0 ? { ...part, parameters: left } : (rest as Part)
  }
  return listOperations(item).reduce(
    (copy, [method, operation]) => withOperation(copy, method, changed(operation)),
    changed(item),
  )
}

/** What a path says, with the variables of another spelling of it, or of where it has moved. */
export function withVariables(item: PathItem, path: string, wanted: string): PathItem {
  if (path === wanted || !isRecord(item)) return item
  const names = variablesIn(path, wanted)
  return withParameters(item, (parameter) => {
    if (!isRecord(parameter) || parameter.in !== 'path' || !names.has(String(parameter.name)))
      return parameter
    const name = names.get(String(parameter.name))
    return name === undefined ? undefined : { ...parameter, name }
  })
}

/** What the variables of a path are called in another one; undefined for those that this doesn't have. */
export function variablesIn(path: string, wanted: string): Map<string, string | undefined> {
  const [own, others] = [templateNames(path), templateNames(wanted)]
  if (others.length < own.length && others.every((name) => own.includes(name)))
    return new Map(own.map((name) => [name, others.includes(name) ? name : undefined]))
  // One that has moved may have more of them before.
  return new Map(own.map((name, place) => [name, others[others.length - own.length + place]]))
}
