import type { Guard, SignIn } from '../../program/contract'
import type { Call, Native, Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { membersOf, oneOf, outside, plainTextOf, type Value } from '../../program/values'
import { signInBy } from '../../sign-in/sign-ins'
import { isTestFile } from '../../test-files'
import { classOf, methodNamed } from '../marks'
import type { Reading } from '../routes'
import { credentialsIn, sourceWithNames } from './credentials'
import { metAt, notePlaced } from './filter-outcomes'
import { refusingMethod } from './guards'
import { goTogether } from './modules'
import { isBuiltWith, saidInCode } from './packages'
import { type Asked, type Matcher, ofPath } from './request-matchers'
import { signInBySession } from './sign-in'

// Shiro names filters for addresses: `"/cars/**" = "authc, roles[admin]"`. The first address that fits holds, and what
// none of them names is open.

interface Definitions {
  file: string
  rules: { for: Matcher; filters: string[] }[]
  /** Others may have been added out of sight. */
  isOpen?: boolean
}

const definitions = once((tracer: Tracing): Definitions[] =>
  [...tracer.program.settings].flatMap(([file, text]): Definitions[] => {
    if (isTestFile(file)) return []
    const said = file.endsWith('shiro.ini')
      ? text.split(/^\[urls\]/m)[1]
      : /\bname="filterChainDefinitions"\s*>\s*<value>([\s\S]*?)<\/value>/.exec(text)?.[1]
    return said === undefined ? [] : [{ file, rules: rulesIn(said) }]
  }),
)

/** `/cars/** = authc`, line by line */
const rulesIn = (text: string): Definitions['rules'] =>
  [...text.matchAll(/^[ \t]*(\/[^\s=]*)[ \t]*=[ \t]*(\S.*)$/gm)].map(([, path, filters]) =>
    ruleOf(path!, filters),
  )

/** `authc, roles[admin, staff]` has two filters. */
const ruleOf = (path: string, filters = ''): Definitions['rules'][number] => ({
  for: ofPath(path),
  filters: filters.match(/[\w.-]+(?:\[[^\]]*\])?/g) ?? [],
})

/** Filters of the program, by the names that it gives them: `factory.setFilters(Map.of("jwt", new JwtFilter()))`. */
const given = once((): Value[] => [])
const filtersNamed = once((tracer: Tracing): ReadonlyMap<string, Value> => {
  const ofFiles = [...tracer.program.settings].flatMap(([file, text]) => {
    // `jwt = shop.JwtFilter`
    const [, main = ''] = (file.endsWith('shiro.ini') && /^\[main\]([^[]*)/m.exec(text)) || []
    return [...main.matchAll(/^[ \t]*(\w+)[ \t]*=[ \t]*(?:\w+\.)+(\w+)[ \t]*$/gm)].flatMap(
      ([, name, type]) => {
        const [found] = tracer.program.defining('java', type!).flatMap(({ types }) => types.get(type!) ?? [])
        return found ? [[name!, found] as const] : []
      },
    )
  })
  const found = new Map([...ofFiles, ...given(tracer).flatMap((all) => [...membersOf(all)])])
  // They only stand where rules name them.
  for (const one of found.values()) {
    const type = classOf(tracer, one)
    if (type) notePlaced(tracer, type.code)
  }
  return found
})

/** What a filter of the program does; one that leaves it to a package asks for what it reads. */
function guardOfOwn(reading: Reading, filter: Value, usual: SignIn): Guard {
  const { tracer, route } = reading
  const type = classOf(tracer, filter)
  if (!type) return { does: 'unknown' }
  // What `executeLogin()` of the package signs in with is made there.
  const { module } = methodNamed(tracer, type, 'createToken')?.scope ?? type
  const by = credentialsIn(tracer, route.module.path, sourceWithNames(tracer, module)) ?? usual
  const method = refusingMethod({ tracer }, filter, /^(?:doFilter|isAccessAllowed$|onAccessDenied$)/)
  if (method) return metAt(reading, method, by)
  const isGuard = type.code.bases.some((base) => base.is === 'named' && /Auth\w*Filter$/.test(base.name))
  return isGuard ? { does: 'asks', by } : { does: 'unknown' }
}

const asksNobody = /^(?:anon|ssl|port|noSessionCreation|invalidRequest|logout|cors|ip)$/
const asks = /^(?:authc\w*|user|perms|roles|rest)$/

/** What a filter does with an anonymous request. */
function guardNamed(reading: Reading, said: string): Guard {
  const { tracer, route } = reading
  const [, name = '', told = ''] = /^([\w.-]+)(.*)$/s.exec(said) ?? []
  const own = filtersNamed(tracer).get(name)
  const usual = signInBySession(tracer, route.module.path)
  if (own) return guardOfOwn(reading, own, usual)
  if (asksNobody.test(name) || told.includes('permissive')) return { does: 'passes' }
  if (!asks.test(name)) return { does: 'unknown' }
  // `authc, roles[admin]`: who has these roles is known by then.
  const by = { authcBasic: signInBy('basicAuth'), authcBearer: signInBy('bearerAuth') }[name] ?? usual
  return { does: 'asks', by }
}

/** It needs a definition to ask anybody, unless it comes with one. */
const startsShiro = isBuiltWith(/\bshiro[\w-]*(?:web|spring-boot)-(?:web-)?starter\b/)
const hasFilter = saidInCode(/\bShiroFilter\w*/)
/** What Shiro does with an anonymous request, where a program has it. */
export function guardOfShiro(reading: Reading, asked: Asked): Guard | undefined {
  const { tracer, route } = reading
  const { path: file } = route.module
  const all = definitions(tracer).filter((one) => goTogether(tracer.program, one.file, file))
  if (all.length === 0) {
    const isUsual = startsShiro(tracer, file) && !hasFilter(tracer, file)
    return isUsual ? { does: 'asks' } : hasFilter(tracer, file) ? { does: 'unknown' } : undefined
  }
  const rule = all.flatMap(({ rules }) => rules).find((one) => one.for.fits(asked))
  if (!rule) return { does: all.some(({ isOpen }) => isOpen) ? 'unknown' : 'passes' }
  const guards = rule.filters.map((name) => guardNamed(reading, name))
  const [first = { does: 'passes' }] = ['asks', 'unknown', 'asks some'].flatMap(
    (does) => guards.find((one) => one.does === does) ?? [],
  )
  return first
}

const add = ({ tracer, module }: Call, rules: Definitions['rules'], isOpen: boolean): void => {
  if (rules.length > 0) definitions(tracer).push({ file: module.path, rules, ...(isOpen && { isOpen }) })
}

export const shiro: Record<string, Native> = {
  'any.setFilterChainDefinitionMap': (call) => {
    const map = oneOf(call.args[0])
    const rules = [...membersOf(map)].map(([path, filters]) => ruleOf(path, plainTextOf(filters)))
    // `new LinkedHashMap<String, String>()` says what it may hold, and no more.
    const isWhole = map.is === 'object' && !map.open && !/^(?:either|text)$/.test(map.each?.is ?? '')
    add(call, rules, !isWhole)
    return call.self
  },
  'any.setFilterChainDefinitions': (call) => {
    add(call, rulesIn(plainTextOf(call.args[0]) ?? ''), false)
    return call.self
  },
  'any.setFilters': ({ tracer, args, self }) => {
    const one = oneOf(self)
    // `class ShopShiroFilters extends ShiroFilterFactoryBean` is one, too.
    const name = one.is === 'outside' ? one.path : (classOf(tracer, one)?.code.name ?? '')
    if (name.includes('Shiro') && args[0]) given(tracer).push(args[0])
    return self
  },
  DefaultShiroFilterChainDefinition: (call) => {
    const data: Definitions = { file: call.module.path, rules: [] }
    definitions(call.tracer).push(data)
    return outside('shiro.Definition', { data })
  },
  'shiro.Definition.addPathDefinition': ({ args, self }) => {
    const one = oneOf(self)
    if (one.is === 'outside')
      (one.data as Definitions).rules.push(ruleOf(plainTextOf(args[0]) ?? '/**', plainTextOf(args[1])))
    return self
  },
}
