import { folderOf, foldersAbove } from '../program/links/paths'
import type { Address } from './addresses'
import { type CalledRoute, CalledRoutes, partsOf } from './called-routes'

/** An address, and who writes it. */
export interface Call extends Address {
  /** A page has addresses of its own, and a program names those of its parts. */
  by: 'page' | 'program' | 'other'
}

/** Routes that are called with the same beginning; those in `whole` behind the name of a server. */
interface Calls {
  whole: Set<CalledRoute>
  all: Set<CalledRoute>
}

interface Folder {
  size: number
  /** By what their callers write before their paths. */
  calls: Map<string, Calls>
}

export interface Beginning {
  start: string
  /** Only few say it, or only of routers beside this one. */
  isLikely: boolean
}

/** Where files lie, nothing answers. */
const ofFiles = /^\/(?:tmp|var|home|usr|etc|opt|mnt|src|app\/src)(?:\/|$)/i
/** `API_URL = '/foo/bar'` */
const isMadeUp = /\/(?:foo|bar|baz|qux|dummy)(?:\/|$)/i
/** Words that say that it is the beginning of an API. */
const ofApi = /(?:^|[/.-])(?:apis?|rest|services?|ws|rpc|v\d+)(?=$|[/.-])/i

/**
 * The base path of a program may only be known at run time. Its callers write whole addresses: where many of them agree
 * on what stands before the routes of a folder, that is the base path.
 */
export function beginnings(
  routes: readonly CalledRoute[],
  calls: Iterable<Call>,
  takenAway: ReadonlySet<string> = new Set(),
): ReadonlyMap<CalledRoute, Beginning> {
  const folders = new Map<string, Folder>()
  for (const { file } of routes) {
    for (const path of around(file)) {
      const folder = folders.get(path) ?? { size: 0, calls: new Map() }
      folder.size++
      folders.set(path, folder)
    }
  }
  const called = { bare: new Set<CalledRoute>(), more: new Set<CalledRoute>() }
  for (const { route, start, isWhole, counts } of votes(new CalledRoutes(routes), calls)) {
    if (takenAway.has(partsOf(start)[0] ?? '') || ofFiles.test(start) || isMadeUp.test(start)) continue
    called[start ? 'more' : 'bare'].add(route)
    if (!counts) continue
    for (const path of around(route.file)) {
      const { calls } = folders.get(path)!
      const own = calls.get(start) ?? { whole: new Set(), all: new Set() }
      calls.set(start, own)
      own.all.add(route)
      if (isWhole) own.whole.add(route)
    }
  }
  // Where most that says as much is called as it says itself, the rest is hardly elsewhere without saying so.
  const countOf = (all: ReadonlySet<CalledRoute>, lacks: CalledRoute['lacks']) =>
    [...all].filter((one) => one.lacks === lacks).length
  const calledOtherwise = new Set(
    [...new Set(routes.map(({ lacks }) => lacks))].filter(
      (lacks) => countOf(called.more, lacks) >= 2 * countOf(called.bare, lacks),
    ),
  )
  const found = new Map<CalledRoute, Beginning>()
  for (const route of routes) {
    // One file alone may speak of the addresses of others, too.
    for (const path of route.lacks === 'beginning' ? around(route.file) : foldersAbove(route.file)) {
      const said = startOf(folders.get(path)!, route.lacks)
      if (!said) continue
      const isBeside = path === folderOf(route.file)
      const isOwn = isBeside || said.folders.size > 2
      // One that says the same itself, as `/API/old.php` beside `/v2/users`, is whole.
      const isWhole = !route.lacks && partsOf(said.start).includes(partsOf(route.path)[0]!)
      const isLikeOthers =
        !isWhole && isOwn && (calledOtherwise.has(route.lacks) || (said.count > 7 && said.isAlone))
      if (said.isSure && said.fits(route) && (route.lacks === 'beginning' || isLikeOthers)) {
        found.set(route, {
          start: said.start,
          isLikely: said.isLikely || !(said.routers.has(route.router) || isBeside),
        })
      }
      break
    }
  }
  return found
}

/** The file itself, and each folder that it stands in. */
const around = (file: string) => [file, ...foldersAbove(file)]

function* votes(routes: CalledRoutes, calls: Iterable<Call>) {
  const firstParts = new Set(routes.all.map(({ path }) => partsOf(path)[0]))
  /** The address of another route, or of a page, may end like this one. */
  const isOther = (start: string, [first]: readonly string[], by: Call['by']) =>
    (by === 'page' && !ofApi.test(start)) || (firstParts.has(first) && !ofApi.test(first!))
  for (const { parts, after, by } of calls) {
    const isWhole = after === 'server'
    if (by === 'program' && after === 'nothing') continue
    const known = parts.indexOf(undefined)
    // A base path has no unknown parts.
    const last = known < 0 ? parts.length - 1 : Math.max(0, known - 1)
    for (let at = 0; at <= last; at++) {
      const meant = routes.meant(parts.slice(at))
      if (meant.length === 0) continue
      const start = parts
        .slice(0, at)
        .map((part) => `/${part}`)
        .join('')
      const words = partsOf(start)
      const counts = start ? !isOther(start, words, by) : isWhole || (by === 'other' && after === 'nothing')
      for (const route of counts || (!start && after !== 'unknown') ? meant : []) {
        const isTwice = words.includes(partsOf(route.path)[0]!)
        if (!isTwice) yield { route, start, isWhole, counts }
      }
      break
    }
  }
}

/** What most callers write before the routes of a folder, if there are enough of them to tell. */
function startOf({ size, calls }: Folder, lacks: CalledRoute['lacks']) {
  const bare = calls.get('')
  const [first, second] = [...calls]
    .filter(([start]) => start)
    .sort(([, one], [, other]) => other.all.size - one.all.size)
  if (!first || first[1].all.size < (lacks === 'beginning' ? 2 : 3)) return undefined
  const [start, { whole, all }] = first
  const [bareWhole, bareAll] = [bare?.whole.size ?? 0, bare?.all.size ?? 0]
  // A client may put the beginning before the addresses that it is given.
  const most = { beginning: Number.POSITIVE_INFINITY, setting: all.size, '': all.size / 2 }[lacks ?? '']
  const isSaid = all.size >= 4 * bareWhole && whole.size >= bareWhole && bareAll <= most
  const isSure =
    ((whole.size >= 3 && whole.size >= 4 * bareWhole && 4 * whole.size >= bareAll) || isSaid) &&
    all.size >= 2 * (second?.[1].all.size ?? 0) &&
    (all.size >= size / 50 || bareAll === 0)
  const firstParts = new Set([...all].map(({ path }) => partsOf(path)[0]))
  const fits = ({ path }: CalledRoute) => firstParts.size > 1 || firstParts.has(partsOf(path)[0])
  const routers = new Set([...all].map(({ router }) => router))
  return {
    start,
    isSure,
    isLikely: all.size < 3,
    fits,
    routers,
    folders: new Set([...all].map(({ file }) => folderOf(file))),
    count: all.size,
    isAlone: !second && bareAll === 0,
  }
}
