import { folderOf } from '../../program/links/paths'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'

// A program may have several front controllers for one set of controllers: `new Kernel('admin-api')` in `admin/api/index.php` answers
// the routes whose names begin with `admin.api.`, below the folder where it stands.

interface FrontController {
  names: string
  folder: string
}

const opens = /\bnew [\w\\]*Kernel\(\s*(?:\w+:\s*)?['"]([a-z]+(?:[-_][a-z]+)*)['"]/

const makesKernel = /\bnew [\w\\]*Kernel\(/

const frontControllers = once(({ program }: Tracing): readonly FrontController[] => {
  const all = program.paths.flatMap((path): FrontController[] => {
    if (!/(?:^|\/)index\.php$/.test(path)) return []
    const name = opens.exec(program.excerpt(path, 1, Number.POSITIVE_INFINITY))?.[1]
    return name ? [{ names: `${name.replace(/[-_]/g, '.')}.`, folder: folderOf(path) }] : []
  })
  const [top] = all.toSorted((one, other) => one.folder.length - other.folder.length)
  const found = all.flatMap((one) =>
    top && (top.folder === '' || `${one.folder}/`.startsWith(`${top.folder}/`))
      ? { ...one, folder: one.folder.slice(top.folder.length) }
      : [],
  )
  return found.length > 1 ? found : []
})

/** What stands before the address of a route, where its name says which front controller leads to it. */
export function folderOfFrontController(tracer: Tracing, name: string | undefined): string {
  const found = frontControllers(tracer).filter(({ names }) => name?.startsWith(names))
  return found.toSorted((one, other) => other.names.length - one.names.length)[0]?.folder ?? ''
}

/** Where the only front controller stands in the web root: `public/api/index.php` answers all addresses below `/api`. */
export const folderOfProgram = once(({ program }: Tracing): string | undefined => {
  const all = program.paths.flatMap((path) => {
    const folder = /(?:^|\/)(?:public|web)((?:\/[\w-]+)*)\/index\.php$/.exec(path)?.[1]
    const isOne = folder !== undefined && makesKernel.test(program.excerpt(path, 1, Number.POSITIVE_INFINITY))
    return isOne ? [folder] : []
  })
  return all.length === 1 ? all[0] : undefined
})
