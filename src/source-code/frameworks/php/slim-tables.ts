import { isRecord, listOf } from '../../../base/record'
import type { Tracing } from '../../program/natives'
import type { Module, Value } from '../../program/values'
import { brackets } from '../path-styles'
import { type Reading, Routers } from '../routes'

// Some programs keep their routes in files, `Resources/routes.json`, and add them when they start.

/** Where the web server finds the program that answers: `public/api/v1/index.php`. */
const front = /(?:^|\/)(?:public|web|www|htdocs|html)\/((?:[\w-]+\/)*api(?:\/[\w-]+)*)\/index\.php$/

/** Any door, that of pages too. */
const door = /(?:^|\/)(?:public|web|www|htdocs|html)((?:\/[\w-]+)*)\/index\.php$/

/** What addresses begin with, where the program takes that from the place of its first file. */
export function startOf({ program }: Tracing, { path }: Module): string | undefined {
  // A door that makes the application itself is no door of another one.
  if (path.endsWith('index.php')) return door.exec(path)?.[1]
  const found = program.paths.flatMap((path) => front.exec(path)?.[1] ?? [])
  // Parts of it may have doors of their own below the first.
  const [first] = found.toSorted((one, other) => one.length - other.length)
  return first && found.every((one) => one.startsWith(first)) ? `/${first}` : undefined
}

/**
 * Where several doors lead to the same routes, what runs first has them: the one for other programs does, and not that
 * of the pages.
 */
export function openFirst(tracer: Tracing): void {
  for (const path of tracer.program.paths.filter((one) => front.test(one))) {
    const module = tracer.program.module(path)
    if (module) tracer.run(module)
  }
}

const isForTests = /(?:^|\/)(?:tests?|schema|examples?|vendor)\//i

/** @param handlerOf finds the code behind a name such as `App\\Api\\GetUser` */
export function readTables(
  tracer: Tracing,
  modules: readonly Module[],
  handlerOf: (name: string, module: Module) => Value,
  read: (reading: Reading) => void,
): void {
  const { program } = tracer
  const tables = [...program.settings].filter(
    ([path]) => path.endsWith('routes.json') && !isForTests.test(path),
  )
  const adds = /->map\(/
  const module = modules.find(({ path }) => adds.test(program.excerpt(path, 1, Number.POSITIVE_INFINITY)))
  if (tables.length === 0 || !module) return
  const source = program.excerpt(module.path, 1, Number.POSITIVE_INFINITY)
  const line = source.slice(0, source.search(adds)).split('\n').length
  const router = Routers.of(tracer).make(brackets, true)
  router.prefix = startOf(tracer, module) ?? ''
  for (const [, text] of tables) {
    for (const entry of entriesOf(text)) {
      const path = [entry.route, entry.path, entry.pattern].find((one) => typeof one === 'string')
      if (path === undefined) continue
      const names = Object.values(entry).filter((one): one is string => /^[\w\\]+\\\w+$/.test(`${one}`))
      const handlers = names.map((name) => handlerOf(name, module)).filter(({ is }) => is === 'function')
      const isOpen = entry.noAuth === true
      for (const method of listOf(entry.methods ?? [entry.method]).map((one) => `${one}`.toUpperCase())) {
        if (!/^(?:GET|POST|PUT|PATCH|DELETE)$/.test(method)) continue
        const follow = (reading: Reading) => {
          read(reading)
          if (isOpen) reading.contract.isOpen = true
          else if (reading.contract.security.size === 0) reading.contract.gaps.add('auth-unknown')
        }
        const whole = path.replace(/:(\w+)/g, '{$1}')
        router.add({ is: 'route', route: { method, path: whole, module, line, handlers, read: follow } })
      }
    }
  }
}

function entriesOf(text: string): Record<string, unknown>[] {
  try {
    return listOf(JSON.parse(text)).filter(isRecord)
  } catch {
    return []
  }
}
