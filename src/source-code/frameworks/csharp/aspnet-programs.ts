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

/** What each program of a solution says for itself: a shop and its API may have other middleware and other schemes. */
export class OfProgram<Thing> {
  readonly #all = once((): Map<string, Thing> => new Map())

  constructor(private readonly make: () => Thing) {}

  /** That of the program that is being started. */
  now(tracer: Tracing): Thing {
    const all = this.#all(tracer)
    const project = projectAround(tracer.program, tracer.started?.path ?? '')
    const known = all.get(project) ?? this.make()
    all.set(project, known)
    return known
  }

  /** Those of the programs that a file is built into, the nearest first. */
  around(tracer: Tracing, module: Module): Thing[] {
    const near = this.near(tracer, module)
    return near.length > 0 ? near : [...this.#all(tracer).values()]
  }

  /** The same, where no other program is asked if those say nothing. */
  near(tracer: Tracing, { path }: Module): Thing[] {
    const parts = projectsIn(tracer.program)
    const own = projectAround(tracer.program, path)
    const holds = (one: string, other: string) => builtOf(parts, one).has(other)
    const distance = (project: string) => {
      if (project === own) return 0
      if (holds(own, project)) return 1
      if (holds(project, own)) return 2
      return programsIn(tracer).some((one) => holds(one, own) && holds(one, project)) ? 3 : 4
    }
    const all = [...this.#all(tracer)].map(([project, said]) => ({ said, distance: distance(project) }))
    return all
      .filter((one) => one.distance < 4)
      .toSorted((one, other) => one.distance - other.distance)
      .map(({ said }) => said)
  }
}
