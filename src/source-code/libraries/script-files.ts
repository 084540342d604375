/*
 * Answers calls that look for files (listing a folder, asking whether a path is there, globs,
 * joining and splitting paths) from the program's own list of paths, without touching a disk. That
 * list has paths without a leading slash, while texts that stand for a whole path begin with one
 * at the project's folder, so functions add or strip it on the way. `placeOf` settles which path
 * an argument means, and the glob functions all end in `matched`. What cannot be told becomes
 * `unknown`.
 */
import { foldersAbove, joined, within } from '../program/links/paths'
import { type Call, type Knowledge, methodsOf, type Native } from '../program/natives'
import {
  constant,
  decided,
  isTrue,
  itemsOf,
  list,
  membersOf,
  object,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  text,
  unknown,
  type Value,
} from '../program/values'
import { each } from '../types/basics'

// Programs find their own files by walking through folders. Those are as known as their code.

/** The project's folder is the top of all folders; other paths begin where the program is started. */
function placeOf(value: Value | undefined, { tracer: { program }, module }: Call): string | undefined {
  const said = plainTextOf(value)
  if (said === undefined || said.startsWith('/')) return said && joined('', said)
  // Any folder above the module may be where the program was started, so the path is tried from
  // each of them; a join that gives `undefined` drops out.
  const places = [...foldersAbove(module.path)].flatMap((folder) => joined(folder, said) ?? [])
  // The first candidate that the program has wins. If none fits, the path counts from the top, so
  // a result does not prove that something is there: `isThere` looks again.
  return places.find((path) => path && (program.has(path) || program.isFolder(path))) ?? joined('', said)
}

/** The folder of the package that a file belongs to. */
const start: Native = ({ tracer: { program }, module }) => {
  const folders = [...foldersAbove(module.path)]
  return text(`/${folders.find((folder) => program.settings.has(within(folder, 'package.json'))) ?? ''}`)
}

/**
 * Folders are seen only through the files in them: with `routes/pets.ts` and
 * `routes/admin/users.ts`, listing `/routes` gives `pets.ts` and `admin`.
 */
const listed = (call: Call): Value => {
  const { tracer, args } = call
  const folder = placeOf(args[0], call)
  if (folder === undefined) return unknown
  // The slash keeps `routes-old/a.ts` out of `routes`. For the top folder the prefix must be
  // empty, as the program's paths have no slash in front.
  const start = folder ? `${folder}/` : ''
  const options = membersOf(args[1])
  const below = tracer.program.paths.flatMap((one) =>
    one.startsWith(start) ? [one.slice(start.length)] : [],
  )
  // The set names a folder once, however many files it holds. With `recursive` the names are the
  // whole paths of files below, and folders are not among them.
  const names = isTrue(options.get('recursive')) ? below : new Set(below.map((one) => one.split('/')[0]!))
  const isTold = isTrue(options.get('withFileTypes'))
  return list(
    [...names].map((name) =>
      isTold
        ? outside('fs.Dirent', { data: { folder, name, isFile: tracer.program.has(start + name) } })
        : text(name),
    ),
  )
}

/** `fs.readdir(folder, (error, names) => …)`, or a value of its own. */
const listing: Native = (call) => {
  const isOfNames = !membersOf(call.args[1]).has('withFileTypes')
  // What a folder holds while the program answers is up to that.
  const found =
    call.tracer.contract.isAnswering && isOfNames ? list([shaped({ type: 'string' })], true) : listed(call)
  const last = call.args.at(-1)
  // The callback sees no error, and the same value is returned as well, so the forms with a
  // callback, with a promise and with `Sync` can share this function.
  if (last?.is === 'function') call.tracer.call(last, [constant(null), found], call.module)
  return found
}

/** Whether a path leads to a file or to a folder of the project. */
const about: Native = (call) => {
  const { tracer, args } = call
  const path = placeOf(args[0], call)
  return path === undefined ? unknown : outside('fs.Dirent', { data: { isFile: tracer.program.has(path) } })
}

/**
 * Says `true` or `unknown`, never `false`, so a branch for a missing file is not ruled out.
 */
const isThere: Native = (call) => {
  const { program } = call.tracer
  const path = placeOf(call.args[0], call)
  // Files other than source files may exist, too.
  return path !== undefined && (program.has(path) || program.isFolder(path)) ? decided(true) : unknown
}

const entryOf = (value: Value | undefined) => {
  const one = oneOf(value)
  return one.is === 'outside' && one.path === 'fs.Dirent'
    ? (one.data as { folder?: string; name?: string; isFile: boolean })
    : undefined
}

const isOfKind =
  (isFile: boolean): Native =>
  ({ self }) => {
    const entry = entryOf(self)
    return entry ? decided(entry.isFile === isFile) : unknown
  }

/** `glob.sync('routes/**\/*.js')` finds files of the project, as it is written and as it is built. */
const matched: Native = ({ tracer, args, module }) => {
  const patterns = itemsOf(args[0]).length > 0 ? itemsOf(args[0]) : args.slice(0, 1)
  const base = plainTextOf(membersOf(args[1]).get('cwd'))
  const found = patterns.flatMap((one) => {
    const said = plainTextOf(one)?.replaceAll('/./', '/')
    if (said === undefined) return []
    const isWhole = said.startsWith('/')
    const pattern = patternOf(said.replace(/^(?:\.?\/)+/, ''))
    const folders = isWhole
      ? ['']
      : base === undefined
        ? [...foldersAbove(module.path)]
        : [base.replace(/^\/+/, '')]
    // Only the first folder with matches counts; files found from several folders are not mixed
    // for one pattern.
    for (const folder of folders) {
      const start = folder ? `${folder}/` : ''
      const files = tracer.program.paths.filter(
        (path) => path.startsWith(start) && pattern.test(path.slice(start.length)),
      )
      if (files.length > 0)
        return files.map((path) => text(base === undefined ? `/${path}` : path.slice(start.length)))
    }
    return []
  })
  // No match gives a list with one unknown item and not an empty list, which would say that there
  // are no files.
  return found.length > 0 ? list(found) : list([unknown], true)
}

/** `jetpack.find('routes', { matching: '*.js' })`: a pattern without a folder means files in all that are below. */
const foundBelow: Native = (call) => {
  const folder = placeOf(call.args[0], call)
  const [matching] = [membersOf(call.args[1]).get('matching')].flatMap((one) => [itemsOf(one)[0] ?? one])
  const pattern = plainTextOf(matching) ?? '*'
  if (folder === undefined) return unknown
  const below = pattern.includes('/') ? pattern : `**/${pattern}`
  // The leading slash makes `matched` look from the top only, as `folder` is already settled.
  // Replacing `args` also drops the options.
  return matched({ ...call, args: [text(`/${within(folder, below)}`)] })
}

const patternOf = (glob: string): RegExp => {
  const source = glob
    .replace(/[.+^$()|[\]\\]/g, '\\$&')
    .replace(/\{([^{}]*)\}/g, (_, all: string) => `(?:${all.replaceAll(',', '|')})`)
    .replace(
      /\*\*\/|\*\*|\*|\?/g,
      (one) => ({ '**/': '(?:[^/]+/)*', '**': '.*', '*': '[^/]*' })[one] ?? '[^/]',
    )
    // Sources are built before they run.
    .replace(/^(?:dist|build|lib)\//, '(?:$&)?')
    .replace(/\\\.(?:js|ts)$/, '\\.[cm]?[jt]s')
  return new RegExp(`^${source}$`)
}

/** `import.meta.glob('./routes/*.ts', { eager: true })` gives what the files give, by their paths. */
const allMatched: Native = (call) => {
  const { tracer, module, args } = call
  const pattern = plainTextOf(args[0])
  if (pattern === undefined) return unknown
  const folder = module.path.slice(0, module.path.lastIndexOf('/') + 1)
  const whole = joined(folder, pattern)
  // `whole` already counts from the top, hence the slash. When nothing matches, the unknown item
  // becomes `undefined` here and is dropped below.
  const files =
    whole === undefined ? [] : itemsOf(matched({ ...call, args: [text(`/${whole}`)] })).map(plainTextOf)
  return object(
    files.flatMap((path) => {
      const other = path === undefined ? undefined : tracer.program.module(path.slice(1))
      if (!other) return []
      const start = pattern.startsWith('.') ? `./${other.path.slice(folder.length)}` : path!
      return [[start, { is: 'module' as const, modules: [other] }] as const]
    }),
  )
}

const joinedPath: Native = ({ args }) => {
  const parts = args.map(plainTextOf)
  return parts.includes(undefined) ? unknown : text(parts.join('/').replace(/(?<!:)\/{2,}/g, '/'))
}

const disks = ['fs', 'fs/promises', 'fs.promises', 'fs-extra'].flatMap((name) => [name, `node:${name}`])
const paths = ['path', 'path.posix', 'node:path', 'node:path/posix']

export const fileLibrary: Knowledge = {
  calls: {
    ...methodsOf(disks, {
      ...each('readdirSync readdir', listing),
      ...each('lstatSync statSync stat lstat', about),
      ...each('existsSync pathExists pathExistsSync', isThere),
    }),
    'fs.Dirent.isFile': isOfKind(true),
    'fs.Dirent.isDirectory': isOfKind(false),
    ...each(
      'glob.sync glob.globSync glob.glob glob.default.sync fast-glob fast-glob.sync fast-glob.glob globby globby.sync globby.globby globby.globbySync tinyglobby.glob tinyglobby.globSync',
      matched,
    ),
    ...each('fs-jetpack.find fs-jetpack.findAsync', foundBelow),
    'import.meta.glob': allMatched,
    'process.cwd': start,
    'url-join': joinedPath,
    ...methodsOf(paths, {
      ...each('join resolve normalize', joinedPath),
      relative: ({ args }) => {
        const [from, to] = args.map((one) => joined('', plainTextOf(one) ?? '..'))
        if (from === undefined || to === undefined) return unknown
        return to === from ? text('') : to.startsWith(`${from}/`) ? text(to.slice(from.length + 1)) : unknown
      },
      extname: ({ args }) => {
        const path = plainTextOf(args[0])
        // A dot that begins a name starts no extension, so `.env` has none, while `pets.test.ts`
        // gives `.ts`.
        return path === undefined ? unknown : text(/(?<=[^/])\.[^./]*$/.exec(path)?.[0] ?? '')
      },
      dirname: ({ args }) => {
        const path = plainTextOf(args[0])
        return path === undefined ? unknown : text(path.replace(/\/[^/]*$/, ''))
      },
      parse: ({ args }) => {
        const [, dir = '', base, name, ext] =
          /^(.*?)\/?(([^/]+?)(\.[^./]*)?)\/*$/.exec(plainTextOf(args[0]) ?? '') ?? []
        if (!base || !name) return unknown
        const parts = { dir, base, name, ext: ext ?? '' }
        return object(Object.entries(parts).map(([part, said]) => [part, text(said)]))
      },
      basename: ({ args }) => {
        const [path, ending = ''] = args.map(plainTextOf)
        const name = path?.split('/').at(-1)
        return name === undefined
          ? unknown
          : text(name.endsWith(ending) ? name.slice(0, name.length - ending.length) : name)
      },
    }),
    ...each(
      'url.fileURLToPath node:url.fileURLToPath url.pathToFileURL node:url.pathToFileURL',
      (({ args }) => args[0]) as Native,
    ),
    ...each('URL url.URL node:url.URL', (({ args }) => {
      const [path, from] = args.map(plainTextOf)
      // Take `../pets.json` against `/src/main.ts`: the file name goes, leaving `/src/`, then the
      // slash in front, and joining gives `/pets.json` in the end.
      const folder = from?.replace(/[^/]*$/, '')
      const found = path?.startsWith('.') && folder ? joined(folder.slice(1), path) : undefined
      return found === undefined ? outside('URL()') : text(`/${found}`)
    }) as Native),
  },
  members: {
    ...methodsOf(paths, { sep: () => text('/') }),
    // `import(pathToFileURL(file).href)`
    ...each('text.href text.pathname', (self: Value) => self),
    'fs.Dirent.name': (self) => text(entryOf(self)?.name ?? ''),
    ...each('fs.Dirent.parentPath fs.Dirent.path', (self: Value) => text(`/${entryOf(self)?.folder ?? ''}`)),
  },
}
