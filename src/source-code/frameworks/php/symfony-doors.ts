import { folderOf } from '../../program/links/paths'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'

// A program may have several doors to one set of controllers: `new Kernel('admin-api')` in `admin/api/index.php` answers
// the routes whose names begin with `admin.api.`, below the folder where it stands.

interface Door {
  names: string
  folder: string
}

const opens = /\bnew [\w\\]*Kernel\(\s*(?:\w+:\s*)?['"]([a-z]+(?:[-_][a-z]+)*)['"]/

const doorsOf = once(({ program }: Tracing): readonly Door[] => {
  const all = program.paths.flatMap((path): Door[] => {
    if (!/(?:^|\/)index\.php$/.test(path)) return []
    const name = opens.exec(program.excerpt(path, 1, Number.POSITIVE_INFINITY))?.[1]
    return name ? [{ names: `${name.replace(/[-_]/g, '.')}.`, folder: folderOf(path) }] : []
  })
  const [top] = all.toSorted((one, other) => one.folder.length - other.folder.length)
  const doors = all.flatMap((one) =>
    top && (top.folder === '' || `${one.folder}/`.startsWith(`${top.folder}/`))
      ? { ...one, folder: one.folder.slice(top.folder.length) }
      : [],
  )
  return doors.length > 1 ? doors : []
})

/** What stands before the address of a route, where its name says which door leads to it. */
export function doorFor(tracer: Tracing, name: string | undefined): string {
  const found = doorsOf(tracer).filter(({ names }) => name?.startsWith(names))
  return found.toSorted((one, other) => other.names.length - one.names.length)[0]?.folder ?? ''
}
