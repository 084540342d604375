/*
 * Collects the entry points that the Python packages in the program offer, and turns a lookup by
 * group or name into the values behind them. The first lookup fills one list for each tracer:
 * `setup.py` files are run, so that their `setup` call adds to it, and `pyproject.toml` files are
 * read as text. Lookups return outside values that carry one entry point, and loading such a value
 * runs the module it names and returns what it exports.
 */
import { folderOf, within } from '../program/links/paths'
import type { Call, Knowledge, Native, Tracing } from '../program/natives'
import { Noted } from '../program/once'
import {
  allOf,
  type Located,
  list,
  type Module,
  membersOf,
  object,
  oneOf,
  outside,
  plainTextOf,
  text,
  unknown,
  type Value,
} from '../program/values'
import { each } from '../types/basics'

// Packages offer parts of theirs by names, and programs load whatever the packages beside them offer.

interface EntryPoint {
  group: string
  name: string
  /** `shop.api:blueprint` */
  value: string
  /** The package that offers it, by the file that says so. */
  home: string
  /** The folder in which its modules stand. */
  folder: string
}

const single = 'python.entry-point'

const offeredNow = new Noted<EntryPoint[]>()

export function entryPoints(tracer: Tracing): readonly EntryPoint[] {
  const known = offeredNow.in(tracer)
  if (known) return known
  const { program } = tracer
  const found: EntryPoint[] = []
  // The list must be in place before any `setup.py` runs: `offered` adds to it through the tracer,
  // and a lookup made meanwhile gets the unfinished list instead of starting again.
  offeredNow.set(tracer, found)
  for (const path of program.paths.filter((one) => /(?:^|\/)setup\.py$/.test(one))) {
    // The text is searched first, so that a `setup.py` which never mentions entry points isn't
    // run.
    const module = program.excerpt(path, 1, Number.POSITIVE_INFINITY).includes('entry_points')
      ? program.module(path)
      : undefined
    if (module) tracer.run(module)
  }
  for (const [path, said] of program.settings)
    if (path.endsWith('pyproject.toml')) found.push(...inProject(path, said))
  return found
}

/** `[project.entry-points."shop.plugins"]`, and what it was called before there was a common name. */
function inProject(path: string, said: string): EntryPoint[] {
  // A table goes on until a line that begins with `[`, or the end of the file.
  const tables = said.matchAll(
    /^\[(?:project\.entry-points|tool\.poetry\.plugins)\.["']?([\w.-]+)["']?\]\s*\n((?:(?!\[).*(?:\n|$))*)/gm,
  )
  return [...tables].flatMap(([, group = '', lines = '']) =>
    [...lines.matchAll(/^[ \t]*["']?([\w.-]+)["']?\s*=\s*["']([\w.:]+)/gm)].map(
      ([, name = '', value = '']) => ({
        group,
        name,
        value,
        home: path,
        folder: folderOf(path),
      }),
    ),
  )
}

/** `setup(entry_points={'shop.plugins': ['books = books.api:blueprint']})` */
const offered: Native = ({ tracer, named, module: { path } }) => {
  // There is no list unless `entryPoints` has started one, and then a `setup` call adds nothing.
  const found = offeredNow.in(tracer)
  // With `package_dir={'': 'src'}` in `shop/setup.py`, the modules are looked for in `shop/src`.
  const place = plainTextOf(membersOf(named.get('package_dir')).get('')) ?? ''
  for (const [group, all] of membersOf(named.get('entry_points'))) {
    for (const one of tracer.itemsOf(all)) {
      // `books = books.api:blueprint` gives the name `books` and the value `books.api:blueprint`.
      // Any other text has no value and is skipped.
      const [, name = '', value] = /^\s*([\w.-]+)\s*=\s*([\w.:]+)/.exec(plainTextOf(one) ?? '') ?? []
      if (value) found?.push({ group, name, value, home: path, folder: within(folderOf(path), place) })
    }
  }
  return unknown
}

const pointOf = (data: EntryPoint): Value => outside(single, { data })
const pointIn = (value: Value | undefined): EntryPoint | undefined => {
  const one = oneOf(value)
  // The path has to be checked before the cast, since other outside values carry other data.
  return one.is === 'outside' && one.path === single ? (one.data as EntryPoint) : undefined
}

/** `entry_points(group='shop.plugins')`, or all of them by their groups. */
const asked: Native = ({ tracer, args, named }) => {
  // Both may come by keyword or by place. One whose text isn't known counts as not given, so
  // nothing is left out because of it.
  const [group, name] = [named.get('group') ?? args[0], named.get('name') ?? args[1]].map(plainTextOf)
  const all = entryPoints(tracer).filter((one) => name === undefined || one.name === name)
  if (group !== undefined) return list(all.filter((one) => one.group === group).map(pointOf))
  const groups = [...new Set(all.map((one) => one.group))]
  return object(groups.map((own) => [own, list(all.filter((one) => one.group === own).map(pointOf))]))
}

/** `entry_points().select(group='shop.plugins')` */
const selected: Native = (call) => (call.named.has('group') ? asked(call) : unknown)

const loaded: Native = ({ tracer, self, module }: Call) => {
  const point = pointIn(self)
  return point ? offeredBy(tracer, point, module) : unknown
}

/** The value that loading an entry point returns. */
export function offeredBy(tracer: Tracing, point: EntryPoint, module: Module): Value {
  const [home = '', name] = point.value.split(':')
  // The name is looked up as if from a file in the offering package's folder, and only then from
  // the module that loads it. Otherwise a module of the same name near the loader could be taken.
  const near: Module = { ...module, path: within(point.folder, 'setup.py') }
  const other = tracer.names.moduleAt(home, near) ?? tracer.names.moduleAt(home, module)
  // A module that isn't in the program becomes an outside name: `shop.api:blueprint` turns into
  // `shop.api.blueprint`.
  if (!other) return outside(point.value.replace(':', '.'))
  tracer.run(other)
  // Without a part after the colon, the entry point is the module itself.
  return name ? (tracer.names.exported(other, name, 'value') ?? unknown) : { is: 'module', modules: [other] }
}

export const pythonEntryPoints: Knowledge = {
  calls: {
    ...each('setuptools.setup distutils.core.setup', offered),
    ...each('importlib.metadata.entry_points importlib_metadata.entry_points', asked),
    'pkg_resources.iter_entry_points': asked,
    'object.select': selected,
    [`${single}.load`]: loaded,
  },
  members: {
    [`${single}.name`]: (self) => text(pointIn(self)?.name ?? ''),
    [`${single}.value`]: (self) => text(pointIn(self)?.value ?? ''),
    // The package that offers it offers others, too.
    [`${single}.dist`]: (self, tracer): Located<'object'> => {
      // The value may be one of several entry points, so whatever shares a home with any of them
      // is kept.
      const own = entryPoints(tracer).filter(({ home }) =>
        allOf(self).some((one) => pointIn(one)?.home === home),
      )
      return object([['entry_points', object(own.map((one) => [one.name, pointOf(one)]))]])
    },
  },
}
