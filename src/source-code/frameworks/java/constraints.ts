/*
 * Reads access rules out of a Java program's settings and turns them into rules that say whether a
 * matching request is asked for a sign-in or passes. Settings files that may hold such rules are
 * grouped by module. Each module's files then go through the readers for `web.xml`, Quarkus,
 * Keycloak and Sureness, which all give the same plain constraints. Those are sorted so that the
 * narrowest pattern comes first, except for Sureness, whose own order stands and whose rules
 * replace the others.
 */
import { groupBy } from '../../../openapi/import/group-by'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import type { Program } from '../../program/program'
import { isTestFile } from '../../test-files'
import { moduleAround } from './modules'
import { patternOf } from './path-patterns'
import { allOfThem, anyOf, ofMethod, ofPath } from './request-matchers'
import type { Rule } from './security-chains'
import { settingsBelow } from './settings'

// Settings may close addresses of a program in Java before a request reaches any of its code.

interface Constraint {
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

/**
 * The value comes trimmed, and an empty element gives none.
 */
const valuesOf = (text: string, name: string): string[] =>
  [...text.matchAll(new RegExp(`<${name}>\\s*([^<]*[^<\\s])`, 'g'))].map(([, value]) => value!)

const verbs = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'HEAD', 'OPTIONS']

/** `<security-constraint>` of a `web.xml`: without roles it leaves its addresses open. */
function ofServlets(text: string): Constraint[] {
  // Comments go first, or a constraint that is commented out would count.
  const all = text
    .replace(/<!--[\s\S]*?-->/g, '')
    .split('<security-constraint')
    .slice(1)
    .flatMap((one) => {
      const [said = ''] = one.split('</security-constraint>', 1)
      const omitted = valuesOf(said, 'http-method-omission')
      // Omitted methods turn the list round: leaving out GET makes the constraint hold for the six
      // other verbs.
      const methods =
        omitted.length > 0 ? verbs.filter((one) => !omitted.includes(one)) : valuesOf(said, 'http-method')
      const asks = said.includes('<auth-constraint')
      return valuesOf(said, 'url-pattern').flatMap((path): Constraint[] => {
        const constraint = { paths: [patternOf(path)], asks }
        return methods.length > 0 ? methods.map((method) => ({ ...constraint, method })) : [constraint]
      })
    })
  // Open constraints matter only as exceptions to one that asks, so without any that asks nothing
  // is returned.
  return all.some(({ asks }) => asks) ? all : []
}

const permissions = 'quarkus.http.auth.permission.'

/** `quarkus.http.auth.permission.users.paths=/users/*` and `….users.policy=authenticated` */
function ofQuarkus(program: Program, near: string): Constraint[] {
  const said = settingsBelow(program, permissions, near)
  return [...said].flatMap(([name, paths]) => {
    if (!name.endsWith('.paths')) return []
    // From `users.paths` this gets to `users.policy`, `users.enabled` and `users.methods`.
    const about = (what: string) => said.get(name.replace(/paths$/, what))
    if (about('enabled') === 'false') return []
    // A missing policy asks, too: only `permit` opens the paths.
    const asks = about('policy') !== 'permit'
    const methods = about('methods')?.split(/[\s,]+/)
    return paths.split(/[\s,]+/).flatMap((path): Constraint[] => {
      const constraint = { paths: [patternOf(path)], asks }
      return methods ? methods.map((method) => ({ ...constraint, method })) : [constraint]
    })
  })
}

/**
 * Without a dot at its end, unlike the other prefixes, since an index such as `[0]` follows
 * directly.
 */
const ofAdapter = 'keycloak.security-constraints'

/** `keycloak.security-constraints[0].security-collections[0].patterns[0]=/cars/*` */
const ofKeycloakAdapter = (program: Program, near: string): Constraint[] =>
  [...settingsBelow(program, ofAdapter, near)].flatMap(([name, paths]) =>
    /\.patterns(?:\[\d+\])?$/.test(name)
      ? paths.split(/[\s,]+/).map((path) => ({ paths: [patternOf(path)], asks: true }))
      : [],
  )

const enforcer = 'quarkus.keycloak.policy-enforcer.'

/** Keycloak asks at all addresses, but for those of `….paths.1.path` with `….paths.1.enforcement-mode=DISABLED`. */
function ofKeycloak(program: Program, near: string): Constraint[] {
  const said = settingsBelow(program, enforcer, near)
  if (said.get('enable') !== 'true') return []
  const open = [...said].flatMap(([name, path]): Constraint[] =>
    /\.path$/.test(name) && /^disabled$/i.test(said.get(name.replace(/path$/, 'enforcementmode')) ?? '')
      ? [{ paths: [patternOf(path)], asks: false }]
      : [],
  )
  // The shortest pattern of all, so `inOrder` puts the open paths with longer prefixes before it.
  return [...open, { paths: ['/**'], asks: true }]
}

/** `- /users/**===get===[admin]` below `resourceRole:`, and `- /open/**===*` below `excludedResource:`, which goes first */
function ofSureness(text: string): Constraint[] {
  // Takes the lines after the key as long as they are blank, list items or comments. The added
  // line break lets the last line of a file count.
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

/** What one program of a project asks of its callers. */
interface Constraints {
  /** The file that says it. */
  file: string
  /**
   * The order carries meaning, with narrower patterns before wider ones.
   */
  rules: Rule[]
}

const ruleOf = ({ method, paths, asks }: Constraint): Rule => ({
  for: allOfThem([...(method ? [ofMethod(method)] : []), anyOf(paths.map(ofPath))]),
  does: asks ? 'asks' : 'passes',
})

/**
 * A file that doesn't match is never looked at, so a new reader needs its own words here.
 */
const mayAsk =
  /<security-constraint|\bpermission\b|\bpolicy-?enforcer\b|security-?constraints|^resourceRole:/im

export const constraintsOf = once(({ program }: Tracing): readonly Constraints[] => {
  const saying = [...program.settings].filter(([path, text]) => mayAsk.test(text) && !isTestFile(path))
  const programs = groupBy(saying, ([path]) => moduleAround(program, path))
  return [...programs.values()].flatMap((files): Constraints[] => {
    // The first file stands for its module: the settings are looked up near it, and it is named as
    // the source even if another file of the group holds the rule.
    const [file] = files[0]!
    const ofSure = files.flatMap(([path, text]) =>
      path.endsWith('src/main/resources/sureness.yml') ? ofSureness(text) : [],
    )
    const ofServer = files.flatMap(([path, text]) => (/(?:^|\/)web\.xml$/.test(path) ? ofServlets(text) : []))
    const constraints =
      ofSure.length > 0
        ? ofSure
        : inOrder([
            ...ofServer,
            ...ofQuarkus(program, file),
            ...ofKeycloak(program, file),
            ...ofKeycloakAdapter(program, file),
          ])
    return constraints.length > 0 ? [{ file, rules: constraints.map(ruleOf) }] : []
  })
})
