import { projectAround, projectsIn } from '../../program/links/csharp'
import { builtOf } from '../../program/links/parts'
import { folderOf } from '../../program/links/paths'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import type { Module } from '../../program/values'

/** The projects that are programs for the web; others are parts of them. */
const programsIn = once(({ program }: Tracing): string[] =>
  [...program.settings].flatMap(([path, text]) =>
    path.endsWith('.csproj') && text.includes('Microsoft.NET.Sdk.Web') ? folderOf(path) : [],
  ),
)

/** `class ShopModule : AbpModule`: the package of such modules does more for all that a program answers. */
export const hasModules = ({ program }: Tracing): boolean =>
  program.building('csharp', 'AbpModule').length > 0

/** The projects that were started. */
const started = once((): Set<string> => new Set())

/** The program that is followed now speaks for itself, even if it says nothing. */
export const noteStarted = (tracer: Tracing): void => {
  started(tracer).add(projectAround(tracer.program, tracer.started?.path ?? ''))
}

/** How far a project is from the one that a file belongs to: the least for itself, and none for one that has nothing to do with it. */
function distanceFrom(tracer: Tracing, { path }: Module): (project: string) => number | undefined {
  const parts = projectsIn(tracer.program)
  const own = projectAround(tracer.program, path)
  const holds = (one: string, other: string) => builtOf(parts, one).has(other)
  return (project) => {
    if (project === own) return 0
    if (holds(own, project)) return 1
    if (holds(project, own)) return 2
    const programs = programsIn(tracer)
    // Each program speaks for itself.
    if (programs.includes(own) && programs.includes(project)) return undefined
    return programs.some((one) => holds(one, own) && holds(one, project)) ? 3 : undefined
  }
}

/** What each program of a solution says for itself: a shop and its API may have other middleware and other schemes. */
export class OfProgram<Thing> {
  readonly #all = once((): Map<string, Thing> => new Map())

  constructor(private readonly make: () => Thing) {}

  /** That of the program that is being started. */
  now(tracer: Tracing): Thing {
    const all = this.#all(tracer)
    const project = projectAround(tracer.program, tracer.started?.path ?? '')
    noteStarted(tracer)
    const known = all.get(project) ?? this.make()
    all.set(project, known)
    return known
  }

  /** Those of the programs that a file is built into, the nearest first; all, where none of those was started. */
  around(tracer: Tracing, module: Module): Thing[] {
    const near = this.near(tracer, module)
    const distance = distanceFrom(tracer, module)
    const isTold = near.length > 0 || [...started(tracer)].some((one) => distance(one) !== undefined)
    return isTold ? near : [...this.#all(tracer).values()]
  }

  /** The same, where no other program is asked if those say nothing. */
  near(tracer: Tracing, module: Module): Thing[] {
    return this.#byDistance(tracer, module).map(({ said }) => said)
  }

  /** The programs that a part of several is built into. */
  sharing(tracer: Tracing, module: Module): Thing[] {
    const all = this.#byDistance(tracer, module)
    return all[0]?.far === 2 ? all.flatMap(({ said, far }) => (far === 2 ? [said] : [])) : []
  }

  #byDistance(tracer: Tracing, module: Module): { said: Thing; far: number }[] {
    const distance = distanceFrom(tracer, module)
    return [...this.#all(tracer)]
      .flatMap(([project, said]) => {
        const far = distance(project)
        return far === undefined ? [] : { said, far }
      })
      .toSorted((one, other) => one.far - other.far)
  }
}
