/*
 * Works out what a Micronaut handler does with a request that has no sign-in, and records the
 * filters that run before handlers. The decision falls through in order: the setting that turns
 * security off, the annotations, then the address map from the settings. Where that ends in
 * `passes`, the parameters of the handler may still ask for a user.
 */
import type { TypeCode } from '../../code'
import type { Guard } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { type Module, oneOf } from '../../program/values'
import { Marks, methodOf } from '../marks'
import type { Reading } from '../routes'
import { letsPass } from './access-expressions'
import { askedOf, notePlaced } from './filter-outcomes'
import { putMethod } from './guards'
import { guardOfMarks } from './marked-access'
import { isBuiltWith } from './packages'
import { allOfThem, ofMethod, ofPath } from './request-matchers'
import { decided, type Rule } from './security-chains'
import { settingNamed, settingsBelow } from './settings'

// Micronaut asks the annotations of a handler first, then a map of addresses, and refuses what neither of them names.

const hasModule = isBuiltWith(/\bmicronaut-security\b/)

/** `intercept-url-map: [{ pattern: /open/**, http-method: GET, access: [isAnonymous()] }]` */
const mapped = once(({ program }: Reading['tracer']): Rule[] => {
  const said = settingsBelow(program, 'micronaut.security.intercept-url-map')
  // Each key that ends in `.pattern` stands for one rule, and its neighbours are found by swapping
  // that ending. Without a method the rule holds for the path alone, and an access expression that
  // `letsPass` can't make out counts as `asks`.
  return [...said].flatMap(([name, pattern]): Rule[] => {
    if (!name.endsWith('.pattern')) return []
    const about = (what: string) => said.get(name.replace(/pattern$/, what))
    const method = about('httpmethod')
    const path = ofPath(pattern)
    return [
      {
        for: method ? allOfThem([ofMethod(method.toUpperCase()), path]) : path,
        does: letsPass(about('access') ?? '') ? 'passes' : 'asks',
      },
    ]
  })
})

/** `mine(Authentication who)` needs one, `news(@Nullable Principal who)` doesn't. */
function takingUser({ route }: Reading): Guard | undefined {
  const handler = oneOf(route.handlers.at(-1))
  const users = (handler.is === 'function' ? handler.code.parameters : []).filter(
    ({ type }) => type?.is === 'named' && /^(?:Authentication|Principal)$/.test(type.name),
  )
  // `every` is true of an empty list, so without this return a handler that takes no user would
  // come out as `asks some`.
  if (users.length === 0) return undefined
  return {
    does: users.every(({ marks }) => marks.some(({ name }) => name === 'Nullable')) ? 'asks some' : 'asks',
  }
}

export function guardOfMicronaut(reading: Reading): Guard | undefined {
  const { tracer, route } = reading
  const { path: file } = route.module
  if (settingNamed(tracer.program, 'micronaut.security.enabled', file) === 'false') return { does: 'answers' }
  const marked = guardOfMarks(reading)
  if (!hasModule(tracer, file)) return marked
  // Annotations win over the map, which is only consulted when they say nothing; an address that
  // no rule names is refused by `rest`.
  const { does } = marked ?? decided({ rules: mapped(tracer), rest: 'asks' }, askedOf(reading))
  // Only an open route needs a look at its parameters, as `asks` and `unknown` stand whatever the
  // handler takes.
  return does === 'passes' ? (takingUser(reading) ?? { does: 'answers' }) : { does }
}

/** `@Filter("/api/**") class KeyFilter implements HttpServerFilter`, `@ServerFilter` with methods that are marked themselves */
export function readFilter(tracer: Tracing, type: TypeCode, module: Module): void {
  const marks = new Marks(tracer, module, type)
  const mark = marks.find(type, 'Filter', 'ServerFilter')
  if (!mark) return
  const patterns = marks.paths(mark, 'value', 'patterns')
  notePlaced(tracer, type)
  for (const code of type.methods)
    if (code.name === 'doFilter' || code.marks.some(({ name }) => name === 'RequestFilter'))
      putMethod(tracer, methodOf(code, type, module), module.path, patterns[0] ? patterns : ['/**'])
}
