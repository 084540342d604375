import { foldersAbove, within } from '../../program/links/paths'
import type { Tracing } from '../../program/natives'
import { type Module, membersOf, oneOf, plainTextOf, type Value } from '../../program/values'

const names = ['js', 'mjs', 'ts', 'cjs'].map((ending) => `next.config.${ending}`)

const settingsIn = ({ program }: Tracing, folder: string): string | undefined =>
  names.map((name) => within(folder, name)).find((one) => program.has(one))

/**
 * Where the folders of a program's routes begin: `apps/app/src/` of `apps/app/src/app/health/route.ts`. The program may
 * have their name, too.
 */
export function rootOf(tracer: Tracing, path: string): string {
  const own = [...foldersAbove(path)].find((folder) => settingsIn(tracer, folder) !== undefined)
  const top = own ? `${own}/` : ''
  const below = path.slice(top.length)
  return top + (/^(?:.*?\/)??(?=(?:app|pages)\/(?!src\/(?:app|pages)\/))/.exec(below)?.[0] ?? '')
}

/** What stands before all routes of the program that a file belongs to. */
export function basePathOf(tracer: Tracing, { path }: Module): string {
  for (const folder of foldersAbove(path)) {
    const file = settingsIn(tracer, folder)
    const module = file === undefined ? undefined : tracer.program.module(file)
    if (!module) continue
    const settings =
      tracer.names.exported(module, 'default', 'value') ?? tracer.names.exported(module, '*', 'value')
    return plainTextOf(saidIn(tracer, settings, module)) ?? ''
  }
  return ''
}

/** Settings may come from a function, and in the hands of others: `withPlugin({ basePath: '/shop' })`. */
function saidIn(tracer: Tracing, value: Value | undefined, module: Module, depth = 0): Value | undefined {
  const one = oneOf(value)
  if (depth > 3) return undefined
  if (one.is === 'function') return saidIn(tracer, tracer.call(one, [], module), module, depth + 1)
  if (one.is !== 'outside') return membersOf(one).get('basePath')
  return one.args?.map((arg) => saidIn(tracer, arg, module, depth + 1)).find(Boolean)
}
