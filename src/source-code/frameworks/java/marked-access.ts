import type { Mark, TypeCode } from '../../code'
import type { Guard } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import type { Module } from '../../program/values'
import { signInBy } from '../../sign-in/sign-ins'
import { plain } from '../../types/basics'
import type { Reading } from '../routes'
import { letsPass } from './access-expressions'
import { advisedAt } from './aspects'
import { annotated, boundAt } from './filter-outcomes'
import { asksForSignIn, opensToAll, saysNo } from './marks'
import { goTogether } from './modules'
import { saidInCode } from './packages'

// Who may call a method as the annotations above it and its class say it.

/** What a program tells Spring to read; `isOff` where its settings leave that out. */
interface Told {
  file: string
  marks: readonly string[]
  isOff: boolean
}
const told = once((): Told[] => [])

/** `@EnableMethodSecurity(securedEnabled = true)` */
export function noteMethodSecurity(
  tracer: Tracing,
  { marks }: TypeCode,
  { path: file }: Module,
  isOff: boolean,
): void {
  for (const { name, args } of marks) {
    if (!/^Enable\w*MethodSecurity$/.test(name)) continue
    const says = (what: string) => args.find((one) => one.name === what)?.value
    const isTrue = (what: string, usual: boolean) => (plain(says(what)) ?? usual) === true
    const read = [
      ...(isTrue('prePostEnabled', name !== 'EnableGlobalMethodSecurity')
        ? ['PreAuthorize', 'PostAuthorize']
        : []),
      ...(isTrue('securedEnabled', false) ? ['Secured'] : []),
    ]
    told(tracer).push({ file, marks: read, isOff })
  }
}
const toldInFiles = saidInCode(/<(?:\w+:)?(?:global-)?method-security\b/)

/** Spring heeds its own annotations only where it is told to. */
function isHeeded(tracer: Tracing, file: string, name: string): Does {
  const all = told(tracer).filter((one) => goTogether(tracer.program, one.file, file))
  if (all.some(({ marks, isOff }) => !isOff && marks.includes(name)) || toldInFiles(tracer, file))
    return 'asks'
  return all.some(({ isOff }) => isOff) && all.every(({ isOff }) => isOff) ? 'passes' : 'unknown'
}

type Does = Guard['does']

/** `@AuthRequired` of the program's own says no more than the filter or the aspect does that looks for it. */
function isLetPass(reading: Reading, { name }: Mark): boolean {
  const { tracer, route } = reading
  const own = tracer.names.find(route.module, name, 'type')
  if (own?.is !== 'type') return false
  const isBound = own.code.marks.some((one) => one.name === 'NameBinding')
  const met = isBound ? boundAt(reading, name) : advisedAt(reading, name)
  return met.length > 0 && met.every(({ does }) => does === 'passes')
}

/** What one annotation does with a request without a sign-in; nothing, if it isn't about that. */
function doneBy(reading: Reading, mark: Mark): Does[] {
  const { tracer, route } = reading
  const { name, args } = mark
  // Others have one called `@Secured`, too.
  const isOfSpring =
    name !== 'Secured' ||
    route.module.code.imports.some(({ from }) => from.startsWith('org.springframework.security'))
  const said = args
    .flatMap(({ value }) => (value.is === 'list' ? value.items : [value]))
    .flatMap((one) => plain(one) ?? [])
  if (isOfSpring && /^(?:Pre|Post)Authorize$|^Secured$/.test(name)) {
    const passes = letsPass(said.join(','))
    return [passes ? 'passes' : passes === false ? isHeeded(tracer, route.module.path, name) : 'unknown']
  }
  if (opensToAll(mark)) return ['passes']
  if (!asksForSignIn(mark) || isLetPass(reading, mark)) return []
  return [saysNo(args) || /permitAll|IS_ANONYMOUS|isAnonymous/.test(JSON.stringify(args)) ? 'passes' : 'asks']
}

/** What stands above a method counts for more than what stands above its class; undefined, if neither speaks of it. */
export function guardOfMarks(reading: Reading): Guard | undefined {
  const { method = [], type = [] } = annotated.in(reading.tracer) ?? {}
  const find = (marks: readonly Mark[]) =>
    marks.flatMap((mark) => doneBy(reading, mark).map((does): Guard => ({ does, ...byMark(mark) })))
  const own = find(method)
  const all = own.length > 0 ? own : find(type)
  return ['asks', 'unknown', 'passes'].flatMap((does) => all.find((one) => one.does === does) ?? [])[0]
}

/** `@SaCheckHttpBasic(account = "shop:key")` */
const byMark = ({ name }: Mark): Pick<Guard, 'by'> =>
  /Basic$/.test(name) ? { by: signInBy('basicAuth') } : {}

/** `@ShopSso(login = false)` doesn't. */
const asks = (mark: Mark): boolean => asksForSignIn(mark) && !saysNo(mark.args)
const opens = (mark: Mark): boolean =>
  mark.name !== 'PermitAll' && (opensToAll(mark) || (asksForSignIn(mark) && saysNo(mark.args)))

/** An annotation of the program or of a package opens the route, whatever stands before it; `@PermitAll` only speaks of roles. */
export function isMarkedOpen({ tracer }: Reading): boolean {
  const { method = [], type = [] } = annotated.in(tracer) ?? {}
  const [first = []] = [method, type].filter((marks) => marks.some(asks) || marks.some(opens))
  return first.some(opens) && !first.some(asks)
}

/** Whether a handler calls a method that refuses whoever has not signed in: `@PreAuthorize("hasRole('STAFF')") List<Car> all()` */
export const callsGuarded = (reading: Reading): boolean =>
  [...reading.contract.helpers].some(([{ marks }]) =>
    marks.some((mark) => ofSpring.test(mark.name) && doneBy(reading, mark).includes('asks')),
  )
const ofSpring = /^(?:Pre|Post)Authorize$/
