import { flushEdits } from '../../base/held-edits'
import { newId } from '../../base/id'
import { uniqueName } from '../../base/unique-name'
import { sameValue } from '../../openapi/text/same-value'
import { originOf } from '../../request/model/credentials/credential-home'
import { environmentInUse } from '../../request/model/server-rows'
import { type EnvironmentProfile, homeOfDocument, type Variable } from '../../request/model/variables'
import { useDocumentStore } from '../use-document-store'
import { useVariablesStore } from '../variables/variables-store'
import { parsePostmanEnvironment } from './postman-environment'

// What the user does to environments and variables.

const { getState, setState } = useVariablesStore

/** As its user does it by hand. */
export function changeVariable(id: string, change: Partial<Variable>): void {
  const changed = change.value === undefined ? change : withTypedOrigin({ ...change, value: change.value })
  meantSo(() =>
    setState(({ variables }) => ({
      variables: variables.map((variable) => (variable.id === id ? { ...variable, ...changed } : variable)),
    })),
  )
}

const withTypedOrigin = <V extends Pick<Variable, 'value'>>(variable: V): V => ({
  ...variable,
  typedOrigin: originOf(variable.value),
})

/** Answers how to take that back. */
export function removeVariable(id: string): () => void {
  const { variables } = getState()
  const at = variables.findIndex((variable) => variable.id === id)
  const removed = variables[at]
  setState({ variables: variables.filter((variable) => variable !== removed) })
  return () => {
    if (removed) setState((now) => ({ variables: now.variables.toSpliced(at, 0, removed) }))
  }
}

/** What is made while a document is open is meant for it. */
function forOpenDocument(): Pick<Variable, 'givenTo'> {
  const { activeId } = useDocumentStore.getState()
  return activeId ? { givenTo: [activeId] } : {}
}

/** Answers the new variable's id. */
export function addVariable(place: Pick<Variable, 'scope' | 'serverId'>): string {
  const variable = { id: newId(), name: '', value: '', ...place, enabled: true, ...forOpenDocument() }
  setState(({ variables }) => ({ variables: [...variables, variable] }))
  return variable.id
}

/**
 * Gives names that nobody has defined a place where the requests of the open document look first. Answers the ids of
 * their variables.
 */
export function defineMissing(names: readonly string[]): string[] {
  const { activeId } = useDocumentStore.getState()
  const serverId = environmentInUse(activeId ?? '', getState()) || (activeId ? homeOfDocument(activeId) : '')
  const place = { scope: 'environment' as const, ...(serverId && { serverId }) }
  return names.map((name) => {
    const id = findVariable({ name, ...place })?.id ?? addVariable(place)
    changeVariable(id, { name, enabled: true })
    return id
  })
}

/** Those that got no value after all would go out empty: a request says again that they are missing. */
export function dropUnfilled(ids: readonly string[]): void {
  flushEdits()
  setState(({ variables }) => ({
    variables: variables.filter(({ id, value }) => value || !ids.includes(id)),
  }))
}

/** The variable of this name and place. */
export function findVariable({
  name,
  scope,
  serverId = '',
}: Pick<Variable, 'name' | 'scope' | 'serverId'>): Variable | undefined {
  const namesakes = getState().variables.filter(
    (other) => other.name.trim() === name && other.scope === scope && (other.serverId ?? '') === serverId,
  )
  // One that is switched off is an alternative that the user keeps.
  return namesakes.find(({ enabled }) => enabled) ?? namesakes[0]
}

/** Gives a variable of this name and place its value, or adds it. Its secret mark stays. */
export const setVariable = (entry: Omit<Variable, 'id' | 'secret'>) =>
  setState(({ variables }) => {
    const old = findVariable(entry)
    return {
      variables: old
        ? variables.map((other) => (other === old ? { ...old, ...entry } : other))
        : [...variables, { id: newId(), ...forOpenDocument(), ...entry }],
    }
  })

/** Whoever has chosen an environment means it with the address that its user types for it later. */
function meantSo(change: () => void): void {
  const before = getState().servers
  change()
  const { servers } = getState()
  const retyped = servers.filter(({ id, url }) => before.some((old) => old.id === id && old.url !== url))
  if (retyped.length === 0) return
  const meant = ({ url, chosenFor = {}, ...server }: EnvironmentProfile): EnvironmentProfile => ({
    ...server,
    url,
    chosenFor: Object.fromEntries(
      Object.entries(chosenFor).map(([documentId, chosen]) => [documentId, chosen === null ? null : url]),
    ),
  })
  setState({ servers: servers.map((server) => (retyped.includes(server) ? meant(server) : server)) })
}

export const typeBaseUrl = (id: string, url: string): void => meantSo(() => changeEnvironment(id, { url }))

export const changeEnvironment = (id: string, change: Partial<EnvironmentProfile>) =>
  setState(({ servers }) => ({
    servers: servers.map((server) => (server.id === id ? { ...server, ...change } : server)),
  }))

/** Answers the new environment's id. */
export function addEnvironment(given: Partial<EnvironmentProfile> = {}): string {
  const environment: EnvironmentProfile = { name: '', url: '', ...given, id: newId() }
  setState(({ servers }) => ({ servers: [...servers, environment] }))
  return environment.id
}

/** Adds what an environment file of Postman holds, unless it is there already; fails for any other text. */
export function importEnvironment(text: string): EnvironmentProfile {
  const { environment: read, variables } = parsePostmanEnvironment(text)
  const { servers, variables: known } = getState()
  const contentOf = (list: readonly Variable[], home: string) =>
    list
      .filter(({ scope, serverId }) => scope === 'environment' && serverId === home)
      .map(({ name, value, enabled }) => [name, value, enabled])
  const content = contentOf(variables, read.id)
  const twin = servers.find(({ id, name }) => name === read.name && sameValue(contentOf(known, id), content))
  if (twin) return twin
  const isTaken = (name: string) => servers.some((server) => server.name === name)
  const environment = { ...read, name: uniqueName(read.name, isTaken, ' ') }
  setState((state) => ({
    servers: [...state.servers, environment],
    variables: [...state.variables, ...variables.map(withTypedOrigin)],
  }))
  return environment
}

/** With the variables that are bound to it. */
export const removeEnvironment = (id: string) =>
  setState(({ servers, variables, activeServerId }) => ({
    servers: servers.filter((server) => server.id !== id),
    variables: variables.filter(({ scope, serverId }) => scope !== 'environment' || serverId !== id),
    activeServerId: activeServerId === id ? '' : activeServerId,
  }))
