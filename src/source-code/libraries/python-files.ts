/*
 * Follows what Python programs do with paths, listings of folders, and modules that are loaded by
 * name or by file. Paths are plain text values throughout, and what exists is asked of the
 * program, whose folders are just the beginnings of its paths. Listings go through `folderAt`,
 * which finds the folder that is meant, and `written`, which gives each path back in the form that
 * was asked for. Modules are run by the tracer as they are imported; one that is loaded by hand
 * first travels as a `python.spec` value and runs at `exec_module`.
 */
import { foldersAbove, joined, within } from '../program/links/paths'
import type { Knowledge, Native, Tracing } from '../program/natives'
import {
  list,
  type Module,
  object,
  oneOf,
  outside,
  plainTextOf,
  text,
  unknown,
  type Value,
} from '../program/values'
import { each } from '../types/basics'

// Programs find their parts by the names of files, which are as known as their code. The project's folder is the top of
// all folders here; a path is a text, whatever made it.

/** The folder that a text names; programs start in one that we don't know. */
function folderAt({ program }: Tracing, said: string | undefined, { path }: Module): string | undefined {
  if (said === undefined) return undefined
  if (said.startsWith('/')) return joined('', said)
  // Each folder above the module is tried as the one in which the program starts, and only those
  // count that the project really has. If none fits, the result is undefined, and nothing is
  // listed.
  const all = [...foldersAbove(path)]
    .map((one) => joined(one, said))
    .filter((one) => one && program.isFolder(one))
  // Where several are called so, `api` means another one than that in which this is said.
  return all.find((one) => !path.startsWith(`${one}/`)) ?? all[0]
}

/** A path as the program gets it: relative if it asked for a relative folder, since module names are made of that. */
function written(path: string, said: string, folder: string): string {
  const asked = said.startsWith('/') ? undefined : joined('', said)
  // Cuts off what stands before the folder that was asked for. With `app/modules` found at
  // `shop/app/modules`, the difference in length is 5, so `shop/app/modules/users.py` becomes
  // `app/modules/users.py`. An empty `asked` is still a relative path, hence the check for
  // undefined.
  return asked === undefined ? `/${path}` : path.slice(within(folder, '').length - within(asked, '').length)
}

/** What stands in a folder itself. */
function namesIn({ program }: Tracing, folder: string): string[] {
  const start = folder ? `${folder}/` : ''
  const below = program.paths.filter((one) => one.startsWith(start))
  // Folders are known only by the files below them: `app/users/models.py` and
  // `app/users/routes.py` both give `users` for `app`, and the set keeps it once.
  return [...new Set(below.map((one) => one.slice(start.length).split('/')[0]!))]
}

/** `*.py`, `**` and `/*.py` behind each other: what stands between slashes is a name. */
function matching(pattern: string): RegExp {
  // Signs that mean something in a regular expression are escaped first, except for `*` and `?`,
  // which the last step still has to find. Square brackets stay as they are, so `[ab]` keeps its
  // meaning of a set.
  const words = pattern.replace(/[.+^${}()|\\]/g, '\\$&')
  const parts = { '**/': '(?:.*/)?', '**': '.*', '*': '[^/]*', '?': '[^/]' }
  return new RegExp(`^${words.replace(/\*\*\/?|[*?]/g, (one) => parts[one as keyof typeof parts])}$`)
}

/** `Path(…).glob('*.py')`, and with `rglob` in all folders below: `start` stands before what is asked for. */
const found =
  (start = ''): Native =>
  ({ tracer, self, args, module }) => {
    const [above, pattern] = [self, args[0]].map(plainTextOf)
    if (above === undefined || pattern === undefined) return unknown
    // `Path().glob('app/modules/*/routes.py')`: the folder is all that has no sign of a pattern.
    const [, folder = '', rest = ''] = /^((?:[^*?/]*\/)*)(.*)$/.exec(start + pattern) ?? []
    const top = folderAt(tracer, `${above || '.'}/${folder}`, module)
    if (top === undefined) return unknown
    // Paths of the program are compared as a whole, so the folder that was found goes before the
    // rest of the pattern.
    const isRight = matching(within(top, rest))
    const all = tracer.program.paths.filter((one) => isRight.test(one))
    return list(all.map((one) => text(written(one, `${above || '.'}/${folder}`, top))))
  }

/**
 * `glob.glob` is called on a package and not on a path, while `found` needs a text to start from:
 * `/` for an absolute pattern, `.` for any other.
 */
const globbed: Native = (call) =>
  found()({ ...call, self: text(plainTextOf(call.args[0])?.startsWith('/') ? '/' : '.') })

const listed =
  (make: (name: string, path: Value) => Value): Native =>
  ({ tracer, self, args, module }) => {
    // `os.listdir(path)` gets its folder as an argument, `path.iterdir()` is called on it; the
    // argument goes first.
    const said = plainTextOf(args[0] ?? self)
    const folder = folderAt(tracer, said, module)
    if (said === undefined || folder === undefined) return unknown
    const pathOf = (name: string) => text(written(within(folder, name), said, folder))
    return list(namesIn(tracer, folder).map((one) => make(one, pathOf(one))))
  }

/** `pkgutil.iter_modules(package.__path__)` and, with all below, `walk_packages`. */
const modules =
  (isDeep: boolean): Native =>
  ({ tracer, args, named, module }) => {
    const prefix = plainTextOf(named.get('prefix') ?? args[1]) ?? ''
    const said = oneOf(named.get('path') ?? args[0])
    const places = said.is === 'list' ? said.items : [said]
    const inFolder = (folder: string, before: string, depth = 0): Value[] =>
      namesIn(tracer, folder).flatMap((one) => {
        const name = one.replace(/\.py$/, '')
        const isPackage = tracer.program.has(within(folder, `${one}/__init__.py`))
        // A name from which no `.py` was cut is a folder or some other file, and counts only with
        // an `__init__.py` inside. So `users.py` gives `users`, while `README.md` and a folder of
        // templates give nothing. `__init__.py` is the package itself and no module in it.
        if (name === '__init__' || (name === one && !isPackage)) return []
        // Names below carry those above: with the prefix `shop.`, `api/users.py` comes out as
        // `shop.api.users`. The walk goes at most ten folders down from where it starts.
        const inner =
          isDeep && isPackage && depth < 10
            ? inFolder(within(folder, one), `${before}${name}.`, depth + 1)
            : []
        // The three parts that `pkgutil` gives: finder, name, and whether it is a package.
        // `list.name` and `find_modules` below take the name from the middle, so the order must
        // stay. A package comes before its modules.
        return [list([unknown, text(before + name), { is: 'constant', value: isPackage }]), ...inner]
      })
    return list(
      places.flatMap((one) => {
        const folder = folderAt(tracer, plainTextOf(one), module)
        return folder === undefined ? [] : inFolder(folder, prefix)
      }),
    )
  }

/** `import_module('.users', package='shop.api')` */
const loaded: Native = ({ tracer, args, named, module }) => {
  const said = plainTextOf(args[0] ?? named.get('name'))
  const from = plainTextOf(args[1] ?? named.get('package'))
  // The number of dots in front: one means the package itself, and each further one goes a part
  // up. For `..users` in `shop.api` that is 2, so the last part is dropped and `shop.users` comes
  // out, while `.users` leads to `shop.api.users`.
  const up = /^\.+/.exec(said ?? '')?.[0].length ?? 0
  const above = from
    ?.split('.')
    .slice(0, up > 1 ? 1 - up : undefined)
    .join('.')
  const name = up > 0 && above ? `${above}.${said!.slice(up)}` : said
  // `import_module('.', 'shop.api')` makes `shop.api.`, whose last dot has to go before the
  // search.
  const other = name === undefined ? undefined : tracer.names.moduleAt(name.replace(/\.$/, ''), module)
  if (!other) return unknown
  // An import runs the module, so whatever it sets up at its top has to be traced before its names
  // are used.
  tracer.run(other)
  return { is: 'module', modules: [other] }
}

/** `spec_from_file_location(name, path)`: a file that is loaded by hand may be given values before it runs. */
const fileFrom: Native = ({ tracer: { program }, args, module }) => {
  const said = plainTextOf(args[1]) ?? ''
  const places = [...foldersAbove(module.path)].map((one) => joined(one, said))
  const path = places.find((one) => one && program.has(one))
  const other = path && program.module(path)
  // Unlike in `loaded`, the module does not run yet. The spec only carries it to
  // `module_from_spec`, and `exec_module` runs it after the program has set its values.
  return other ? outside('python.spec', { data: other }) : unknown
}

const specIn = (value: Value | undefined): Module | undefined => {
  const one = oneOf(value)
  // The cast holds because `fileFrom` puts a module into `data` whenever it makes a `python.spec`.
  return one.is === 'outside' && one.path === 'python.spec' ? (one.data as Module) : undefined
}

/** `import_string('shop.api:router')` */
const imported: Native = (call) => {
  const { tracer, args, module } = call
  // The last dot or colon parts the module from the name: `shop.api:router` and `shop.api.router`
  // both give `shop.api` and `router`. Where the first part is no module, the whole text is tried
  // as one by `loaded`.
  const [, home = '', name = ''] = /^([\w.]+)[.:](\w+)$/.exec(plainTextOf(args[0]) ?? '') ?? []
  const other = home ? tracer.names.moduleAt(home, module) : undefined
  if (other) return tracer.names.exported(other, name, 'value') ?? unknown
  return loaded(call)
}

const parts = (value: Value | undefined): string[] | undefined => plainTextOf(value)?.split('/')

const joinedPath: Native = ({ self, args }) => {
  // `os.path.join(…)` is called on that package.
  const all = [...(self && self.is !== 'outside' ? [self] : []), ...args].map(plainTextOf)
  if (all.includes(undefined)) return unknown
  // As in Python, an absolute part drops all before it: `app`, `/srv` and `x` give `/srv/x`.
  // Without such a part the index is -1, which has to be lifted to 0, or `slice` would keep only
  // the last part.
  const start = Math.max(
    0,
    all.findLastIndex((one) => one!.startsWith('/')),
  )
  return text(
    all
      .slice(start)
      .join('/')
      .replace(/\/{2,}/g, '/'),
  )
}

const change =
  (how: (path: string) => string): Native =>
  ({ self, args }) => {
    const path = plainTextOf(args[0] ?? self)
    return path === undefined ? unknown : text(how(path))
  }

const folderAbove = (path: string) => path.replace(/\/[^/]*$/, '')
const itself: Native = ({ self, args }) => args[0] ?? self

/**
 * Paths have no kind of their own, so their methods and members are registered for `text` and hold
 * for any text value.
 */
export const pythonFiles: Knowledge = {
  calls: {
    ...each('importlib.import_module __import__', loaded),
    ...each('werkzeug.utils.import_string django.utils.module_loading.import_string', imported),
    'importlib.util.spec_from_file_location': fileFrom,
    'importlib.util.module_from_spec': ({ args }) => {
      const module = specIn(args[0])
      return module && { is: 'module', modules: [module] }
    },
    'python.spec.loader.exec_module': ({ tracer, args }) => {
      const one = oneOf(args[0])
      for (const module of one.is === 'module' ? one.modules : []) tracer.run(module)
      return unknown
    },
    'pkgutil.iter_modules': modules(false),
    'pkgutil.walk_packages': modules(true),
    'werkzeug.utils.find_modules': ({ args, tracer, module, ...call }) => {
      const package_ = plainTextOf(args[0]) ?? ''
      const path = text(package_.replaceAll('.', '/'))
      // The dotted name serves twice: as the folder `shop/api` to walk through, and as the prefix
      // `shop.api.`, so that full names come out. Of each triple only the name is kept, as
      // `find_modules` gives nothing else.
      const all = modules(true)({ ...call, tracer, module, args: [path, text(`${package_}.`)] })
      return list(tracer.itemsOf(all ?? unknown).map((one) => (one.is === 'list' ? one.items[1]! : one)))
    },
    ...each('glob.glob glob.iglob', globbed),
    'text.glob': found(),
    'text.rglob': found('**/'),
    'os.listdir': listed((name) => text(name)),
    'text.iterdir': listed((_, path) => path),
    'os.scandir': listed((name, path) =>
      object([
        ['name', text(name)],
        ['path', path],
      ]),
    ),
    ...each('pathlib.Path os.path.join pathlib.PurePath text.joinpath', joinedPath),
    ...each('os.path.abspath os.path.realpath os.path.normpath text.resolve text.absolute', itself),
    'os.path.dirname': change(folderAbove),
    'os.path.basename': change((path) => path.split('/').at(-1)!),
    'os.path.splitext': ({ args }) => {
      // The first part takes as little as it can, and the ending must reach the end of the text,
      // so only the last one is split off: `a.tar.gz` gives `a.tar` and `.gz`.
      const [, start = '', end = ''] = /^(.*?)(\.\w+)?$/.exec(plainTextOf(args[0]) ?? '') ?? []
      return start ? list([text(start), text(end)]) : unknown
    },
    'text.with_suffix': ({ self, args }) => {
      const path = plainTextOf(self)
      return path === undefined ? unknown : text(path.replace(/\.\w+$/, '') + (plainTextOf(args[0]) ?? ''))
    },
  },
  members: {
    'text.parent': (self) => text(folderAbove(plainTextOf(self) ?? '')),
    'text.name': (self) => text(parts(self)?.at(-1) ?? ''),
    'text.stem': (self) => text((parts(self)?.at(-1) ?? '').replace(/\.\w+$/, '')),
    'text.parts': (self) => list((parts(self) ?? []).map(text)),
    // What a walk through modules gives has its name in the middle.
    'list.name': (self) => (self.is === 'list' && self.items.length === 3 ? self.items[1] : undefined),
  },
}
