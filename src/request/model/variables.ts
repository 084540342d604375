import { newId } from '../../base/id'
import { fillBraces, nestedValues, type ValueFor } from '../../base/names-in-braces'
import { isSecretName } from '../../base/secret-name'

export type VariableScope = 'globals' | 'collection' | 'environment' | 'local'

export interface Variable {
  id: string
  /** As typed; blanks around it don't count. */
  name: string
  value: string
  scope: VariableScope
  enabled: boolean
  secret?: boolean
  /**
   * Binds an environment variable to one profile; without it the variable applies whatever profile is active. What
   * scripts leave in the narrower scopes is bound to their document.
   */
  serverId?: string
  /** Of what all documents could use: those that may see it, though it is secret. */
  givenTo?: readonly string[]
  /** Of an address its server, as its user has typed or brought it; a script or a model may have changed the value since. */
  typedOrigin?: string | undefined
}

/** An environment of the user's own, shared by all documents. */
export interface EnvironmentProfile {
  id: string
  name: string
  /** The base URL. */
  url: string
  /**
   * The documents where its user has chosen it, with the base URL that was meant; null for those whose requests were sent
   * back to their own server.
   */
  chosenFor?: Readonly<Record<string, string | null>>
}

/** What request scripts left behind: each entry may hold the whole map of a scope as it stood afterwards. */
export interface ScriptScopes {
  prerequest: readonly unknown[]
  test: readonly unknown[]
}

const scriptScopes = ['environment', 'globals', 'collection', 'local'] as const

export const isSecretVariable = ({ name, secret }: Pick<Variable, 'name' | 'secret'>): boolean =>
  Boolean(secret) || isSecretName(name)

/** The enabled variables of one scope by name; the later of two wins where both may exist. */
export function scopeValues(variables: readonly Variable[], scope: VariableScope): Record<string, string> {
  const seen = new Set<string>()
  const values = new Map<string, string>()
  for (const variable of variables) {
    const name = variable.name.trim()
    if (!variable.enabled || variable.scope !== scope || !name) continue
    const identity = JSON.stringify([name, variable.serverId || null])
    if (seen.has(identity)) throw new Error(`Duplicate variable "${name}" in scope "${scope}".`)
    seen.add(identity)
    values.set(name, variable.value)
  }
  return Object.fromEntries(values)
}

/**
 * To whom the environment variables of a request belong: to the environment that was chosen for it, else to the one for
 * all, else to its document. Where the request goes has no say: an environment need not name a server, and an address may
 * lie elsewhere.
 *
 * @param chosen of the request, then of all; null or empty for none
 */
export const variableHome = (
  documentId: string,
  chosen: readonly (string | null)[],
  environments: readonly EnvironmentProfile[],
): string =>
  chosen.find((wanted) => environments.some(({ id }) => id === wanted)) ?? homeOfDocument(documentId)

export const homeOfDocument = (documentId: string): string => `document:${documentId}`

/** Whether a document's requests could use it, in one environment or another. */
export const isWithinReach = ({ serverId = '' }: Variable, documentId: string): boolean =>
  !serverId.startsWith(homeOfDocument('')) || serverId === homeOfDocument(documentId)

/**
 * What applies while a profile is active, bound variables last so that they win.
 *
 * @param documentHome to whom those belong that scripts have left in other scopes than the environment
 */
export const variablesForServer = (
  variables: readonly Variable[],
  serverId: string,
  documentHome = '',
): Variable[] => [
  ...variables.filter((variable) => !variable.serverId),
  ...variables.filter(
    (variable) =>
      variable.serverId && variable.serverId === (variable.scope === 'environment' ? serverId : documentHome),
  ),
]

/** Fills in every {{name}}, or has `fill` do it where a value must be written in another way. */
export const substituteVariables = (
  text: string,
  variables: readonly Variable[],
  baseUrl = '',
  generated?: ValueFor,
  fill: (text: string, valueFor: ValueFor) => string = fillBraces,
): string =>
  fillAll(
    valuesOfScopes(
      {
        globals: scopeValues(variables, 'globals'),
        collection: scopeValues(variables, 'collection'),
        environment: scopeValues(variables, 'environment'),
        local: scopeValues(variables, 'local'),
      },
      baseUrl,
      generated,
    ),
    (valueFor) => fill(text, valueFor),
  )

/** The value of every name; narrower scopes win. */
export function valuesOfScopes(
  { globals, collection, environment, local }: Record<VariableScope, Record<string, string>>,
  baseUrl = '',
  generated?: ValueFor,
): ValueFor {
  const named = [
    ...Object.entries(globals),
    ...Object.entries(collection),
    ...Object.entries(environment),
    ...(baseUrl ? [['baseUrl', baseUrl] as const] : []),
    ...Object.entries(local),
  ]
  // A script may have made one with blanks around its name.
  const values = new Map(named.map(([name, value]) => [name.trim(), value]))
  return nestedValues(defined((name) => values.get(name) ?? generated?.(name)))
}

class UndefinedVariables extends Error {
  constructor(readonly names: readonly string[]) {
    super(
      names.length > 1
        ? `Variables ${names.join(', ')} are not defined.`
        : `Variable ${names[0]} is not defined.`,
    )
  }
}

/** The names that such a failure tells, wherever it comes from: it may have crossed a process as a text. */
export const undefinedNames = (message: string): string[] =>
  /^Variables? (.+) (?:is|are) not defined\.$/.exec(message)?.[1]?.split(', ') ?? []

/** Fails for a name that nobody has given a value: its braces would go out, and a server may well take them. */
export const defined =
  (valueFor: ValueFor): ValueFor =>
  (name) => {
    const value = valueFor(name)
    if (value === undefined) throw new UndefinedVariables([name])
    return value
  }

/** Fails with all names at once that nobody has given a value: one at a time, each would cost another try. */
export function fillAll<Filled>(valueFor: ValueFor, fill: (valueFor: ValueFor) => Filled): Filled {
  const missing = new Set<string>()
  const filled = fill((name) => {
    try {
      return valueFor(name)
    } catch (error) {
      if (!(error instanceof UndefinedVariables)) throw error
      for (const each of error.names) missing.add(each)
      // Fits into a text as well as into JSON.
      return '0'
    }
  })
  if (missing.size > 0) throw new UndefinedVariables([...missing])
  return filled
}

/**
 * The variables after a request's scripts have run. What the user changed while the request was under way stays as
 * the user left it.
 */
export function withScriptScopes(
  current: readonly Variable[],
  report: ScriptScopes,
  seenByScripts: readonly Variable[],
  serverId = '',
  documentId = '',
): Variable[] {
  const documentHome = documentId && homeOfDocument(documentId)
  const homes = { globals: '', collection: documentHome, environment: serverId, local: documentHome }
  let variables = [...current]
  const isDefinedWider = (name: string) =>
    variablesForServer(variables, serverId, documentHome).some(
      (variable) => variable.enabled && variable.scope !== 'local' && variable.name.trim() === name,
    )
  for (const scope of scriptScopes) {
    const left = lastMap([...report.prerequest, ...report.test], scope)
    if (!left) continue
    const seen = scopeValues(seenByScripts, scope)
    for (const name of new Set([...Object.keys(seen), ...Object.keys(left)])) {
      const before = own(seen, name)
      const after = own(left, name)
      if (after === before) continue
      // What a script sets for its own request is no change to a variable of the user's.
      if (scope === 'local' && current.some((own) => isOwnLocal(own, name))) continue
      // For one request it stood in front of a value that the next one wants.
      if (scope === 'local' && before === undefined && isDefinedWider(name)) continue
      const namesakes = variablesForServer(variables, serverId, documentHome).filter(
        (variable) => variable.scope === scope && variable.name.trim() === name,
      )
      // A disabled namesake is an alternative that the user keeps: the scripts never saw it.
      const target = namesakes.findLast((variable) => variable.enabled) ?? namesakes.at(-1)
      if (target?.value !== before || target?.enabled === false) continue

      variables = variables.filter((variable) => variable !== target)
      if (after === undefined || after === null) continue
      const boundTo = target ? target.serverId : homes[scope]
      const isShared = documentId !== '' && boundTo !== documentHome
      variables.push({
        id: target?.id ?? newId(),
        name,
        value: String(after),
        scope,
        enabled: true,
        secret: Boolean(target?.secret) || isSecretName(name),
        ...(boundTo && { serverId: boundTo }),
        // Whose script has made it may read it again.
        ...(isShared && { givenTo: [...new Set([...(target?.givenTo ?? []), documentId])] }),
      })
    }
  }
  return variables
}

/** Scripts leave theirs with their document. */
const isOwnLocal = (variable: Variable, name: string): boolean =>
  variable.scope === 'local' && !variable.serverId && variable.enabled && variable.name.trim() === name

function lastMap(entries: readonly unknown[], scope: VariableScope): Record<string, unknown> | undefined {
  const entry = entries.findLast((candidate) => isObject(own(candidate, scope)))
  return own(entry, scope) as Record<string, unknown> | undefined
}

const isObject = (value: unknown): value is object => typeof value === 'object' && value !== null
const own = (holder: unknown, name: string): unknown =>
  isObject(holder) && Object.hasOwn(holder, name) ? (holder as Record<string, unknown>)[name] : undefined
