/*
 * Narrows the routes that the tracer's routers hold down to those that the program itself answers.
 * Replaced and twin routes go first, then those of servers that only try the program out, then
 * those in files that `unloadedFiles` names. The last two steps each note their files in `leftOut`
 * and report them through `unresolved`. What remains is grouped by the program around each file,
 * with the largest group first.
 */
import { groupBy } from '../../openapi/import/group-by'
import { type FoundRoute, Routers } from '../frameworks/routes'
import type { Program } from '../program/program'
import type { Tracer } from '../program/tracer'
import { withoutTwins } from './base-path'
import { withoutHeadTwins } from './head-twins'
import { programAround } from './program-around'
import { withoutReplaced } from './same-address'
import { isBeside, type Leading, makesServer } from './starts'
import { unloadedFiles } from './unloaded-routes'
import type { Unresolved } from './unresolved'

/** The routes that belong to a program. Of two programs that answer the same address, the larger one comes first. */
export function ownRoutes(
  program: Program,
  tracer: Tracer,
  { trials = new Set(), importers = new Map() }: Leading,
  unresolved: Unresolved,
): { routes: readonly FoundRoute[]; leftOut: ReadonlySet<string> } {
  const leftOut = new Set<string>()
  const leaveOut = (routes: readonly FoundRoute[], why: string) => {
    // One entry for each file: where a file has several routes, the line of the last one is
    // reported.
    const files = new Map(routes.map(({ route }) => [route.module.path, route.line]))
    for (const file of files.keys()) leftOut.add(file)
    unresolved.failOnce(
      [...files].map(([file, line]) => ({ file, line })),
      why,
    )
  }
  const every = withoutHeadTwins(withoutTwins(withoutReplaced(Routers.of(tracer).routes())))
  const tried = new Set(trialsIn(program, every, trials))
  leaveOut(
    [...tried],
    'This server only tries the program out, shows how to use it, or stands in for another one: its routes are left out.',
  )
  const own = every.filter((one) => !tried.has(one))
  const isServer = (path: string) => makesServer.test(program.excerpt(path, 1, Number.POSITIVE_INFINITY))
  const unloaded = unloadedFiles(own, importers, isServer)
  leaveOut(
    own.filter(({ route }) => unloaded.has(route.module.path)),
    'No other file of the program loads this one: its routes are left out.',
  )
  const loaded = own.filter(({ route }) => !unloaded.has(route.module.path))
  const programs = groupBy(loaded, ({ route }) => programAround(program, route.module.path))
  // Groups of equal size keep their order, as the sort is stable.
  const routes = [...programs.values()].sort((one, other) => other.length - one.length).flat()
  return { routes, leftOut }
}

/** Those of servers that only try the program out; none where there is little else. */
function trialsIn(
  program: Program,
  routes: readonly FoundRoute[],
  trials: ReadonlySet<string>,
): readonly FoundRoute[] {
  const isTrial = ({ route: { module } }: FoundRoute) =>
    trials.has(module.path) ||
    (isBeside.test(module.path) && isBeside.test(`${programAround(program, module.path)}/`))
  const tried = routes.filter(isTrial)
  // With 30 routes the bar is min(15, 10) = 10. If 22 are tried, only 8 remain, so nothing is left
  // out; if 20 are, 10 remain and the 20 go.
  return routes.length - tried.length < Math.min(routes.length / 2, 10) ? [] : tried
}
