import type { Tracing } from '../program/natives'
import { once } from '../program/once'

/** What asks a store for related rows, or puts them there: `find({ relations: ['orders'] })`, `shop.orders = found` */
const asking =
  /\b(?:relations|populate)\b['"]?\s*[:=,(]\s*(?:\[[^\]]*\]|\{[^;)]*)|(?:JoinAnd\w+|loadRelation\w*|relation|of)\(\s*[^,;)]*|(?<!\bthis)\.\w+ = /g

/** The sources of all scripts. */
export const scriptsOf = (program: Tracing['program']): string[] =>
  program.paths
    .filter((path) => /\.[cm]?[jt]sx?$/.test(path))
    .map((path) => program.excerpt(path, 1, Number.POSITIVE_INFINITY))

/** The names of all relations that some code of a script may fetch: rows come without any other. */
const fetched = once(({ program }: Tracing): ReadonlySet<string> => {
  const names = new Set<string>()
  for (const source of scriptsOf(program))
    for (const [said] of source.matchAll(asking)) for (const name of said.match(/\w+/g) ?? []) names.add(name)
  return names
})

export const isFetched = (tracer: Tracing, relation: string): boolean => fetched(tracer).has(relation)
