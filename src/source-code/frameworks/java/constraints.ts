import type { Program } from '../../program/program'
import { settingsBelow } from './settings'

// Settings may close addresses of a program in Java before a request reaches any of its code.

export interface Constraint {
  method?: string
  /** In the way of Spring: `/users/**` has all below `/users`. */
  paths: readonly string[]
  asks: boolean
}

/** Of several patterns that fit an address, the one that says most of it holds. */
const inOrder = (constraints: readonly Constraint[]): Constraint[] => {
  const length = ({ paths: [path = ''] }: Constraint) => path.replace(/\*+$/, '').length
  const isExact = ({ paths: [path = ''] }: Constraint) => !path.includes('*')
  return constraints.toSorted(
    (one, other) =>
      +isExact(other) - +isExact(one) ||
      length(other) - length(one) ||
      +Boolean(other.method) - +Boolean(one.method),
  )
}

/** `/users/*` has all below `/users`, `*.do` all of that name, `/` what no other mapping has. */
export const patternOf = (said: string): string =>
  said === '/'
    ? '/**'
    : said.startsWith('*.')
      ? `/**/${said}`
      : said.replace(/^(?!\/)/, '/').replace(/\/\*$/, '/**')

const valuesOf = (text: string, name: string): string[] =>
  [...text.matchAll(new RegExp(`<${name}>\\s*([^<]*[^<\\s])`, 'g'))].map(([, value]) => value!)

/** `<security-constraint>` of a `web.xml`: without roles it leaves its addresses open. */
function ofServlets(text: string): Constraint[] {
  const all = text
    .replace(/<!--[\s\S]*?-->/g, '')
    .split('<security-constraint')
    .slice(1)
    .flatMap((one) => {
      const [said = ''] = one.split('</security-constraint>', 1)
      const methods = valuesOf(said, 'http-method')
      const asks = said.includes('<auth-constraint')
      return valuesOf(said, 'url-pattern').flatMap((path): Constraint[] => {
        const constraint = { paths: [patternOf(path)], asks }
        return methods.length > 0 ? methods.map((method) => ({ ...constraint, method })) : [constraint]
      })
    })
  return all.some(({ asks }) => asks) ? all : []
}

const permissions = 'quarkus.http.auth.permission.'

/** `quarkus.http.auth.permission.users.paths=/users/*` and `….users.policy=authenticated` */
function ofQuarkus(program: Program): Constraint[] {
  const said = settingsBelow(program, permissions)
  return [...said].flatMap(([name, paths]) => {
    if (!name.endsWith('.paths')) return []
    const about = (what: string) => said.get(name.replace(/paths$/, what))
    if (about('enabled') === 'false') return []
    const asks = about('policy') !== 'permit'
    const methods = about('methods')?.split(/[\s,]+/)
    return paths.split(/[\s,]+/).flatMap((path): Constraint[] => {
      const constraint = { paths: [patternOf(path)], asks }
      return methods ? methods.map((method) => ({ ...constraint, method })) : [constraint]
    })
  })
}

const enforcer = 'quarkus.keycloak.policy-enforcer.'

/** Keycloak asks at all addresses, but for those of `….paths.1.path` with `….paths.1.enforcement-mode=DISABLED`. */
function ofKeycloak(program: Program): Constraint[] {
  const said = settingsBelow(program, enforcer)
  if (said.get('enable') !== 'true') return []
  const open = [...said].flatMap(([name, path]): Constraint[] =>
    /\.path$/.test(name) && /^disabled$/i.test(said.get(name.replace(/path$/, 'enforcementmode')) ?? '')
      ? [{ paths: [patternOf(path)], asks: false }]
      : [],
  )
  return [...open, { paths: ['/**'], asks: true }]
}

/** `- /users/**===get===[admin]` below `resourceRole:`, and `- /open/**===*` below `excludedResource:`, which goes first */
function ofSureness(text: string): Constraint[] {
  const below = (name: string) =>
    new RegExp(`^${name}:[^\\n]*\\n((?:[ \\t]*(?:[-#][^\\n]*)?\\n)*)`, 'm').exec(`${text}\n`)?.[1] ?? ''
  const rules = (name: string, asks: boolean) =>
    [...below(name).matchAll(/^[ \t]*-\s*(\/[^\s=]*)===(\w+|\*)/gm)].map(([, path = '', method = '*']) => ({
      paths: [path],
      asks,
      ...(method !== '*' && { method: method.toUpperCase() }),
    }))
  const asked = rules('resourceRole', true)
  // Whom no rule names is asked, too.
  return asked.length > 0 ? [...rules('excludedResource', false), { paths: ['/**'], asks: true }] : []
}

export function constraintsOf(program: Program): readonly Constraint[] {
  const ofSure = [...program.settings].flatMap(([path, text]) =>
    path.endsWith('src/main/resources/sureness.yml') ? ofSureness(text) : [],
  )
  if (ofSure.length > 0) return ofSure
  const ofPrograms = [...program.settings].flatMap(([path, text]) =>
    /(?:^|\/)web\.xml$/.test(path) && !path.includes('src/test/') ? ofServlets(text) : [],
  )
  return inOrder([...ofPrograms, ...ofQuarkus(program), ...ofKeycloak(program)])
}
