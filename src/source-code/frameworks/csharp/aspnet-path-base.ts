import { projectAround, projectsWith } from '../../program/links/csharp'
import type { Native, Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { type Module, oneOf, plainTextOf, type Value } from '../../program/values'

// `app.UsePathBase("/shop")`: a program also answers below that path, and clients mostly reach it only there.

interface Place {
  start: string
  /** The folders of the program that says it, and of all that it is built with. */
  folders: ReadonlySet<string>
}

const placesOf = once((): Place[] => [])

/** `new PathString("/shop")` */
const textIn = (value: Value | undefined): string | undefined => {
  const one = oneOf(value)
  return plainTextOf(one.is === 'outside' && one.args?.length === 1 ? one.args[0] : one)
}

export const usePathBase: Native = ({ tracer, args, self }) => {
  const { started } = tracer
  const start = textIn(args[0])?.replace(/\/+$/, '')
  if (started && start) placesOf(tracer).push({ start, folders: projectsWith(tracer.program, started.path) })
  return self
}

/** Where the program stands that a file is built into: its own place says more than that of another one. */
export function pathBase(tracer: Tracing, module: Module): string | undefined {
  const own = projectAround(tracer.program, module.path)
  const places = placesOf(tracer)
  const isFirst = ({ folders: [first] }: Place) => first === own
  return (places.find(isFirst) ?? places.find(({ folders }) => folders.has(own)))?.start
}
