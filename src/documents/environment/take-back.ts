import { sameValue } from '../../openapi/text/same-value'
import type { EnvironmentProfile, Variable } from '../../request/model/variables'
import { useVariablesStore, type VariablesState } from '../variables/variables-store'

const { getState, setState } = useVariablesStore

/**
 * Changes environments and variables. Answers how to take back just that; this answers false, and does nothing, where
 * somebody has changed the same since.
 */
export function changeForNow(change: () => void): () => boolean {
  const before = getState()
  change()
  const after = getState()
  return () => {
    const now = getState()
    const servers = withBack(before.servers, after.servers, now.servers)
    const variables = withBack(before.variables, after.variables, now.variables)
    if (!servers || !variables || hasHomeless({ servers, variables }, now)) return false
    const isLed =
      before.activeServerId !== after.activeServerId && now.activeServerId === after.activeServerId
    setState({ servers, variables, activeServerId: (isLed ? before : now).activeServerId })
    return true
  }
}

/** What its user has typed. Where an environment is used is noted by itself. */
const typed = ({ chosenFor: _, givenTo: __, ...entry }: Partial<EnvironmentProfile & Variable>) => entry

function withBack<Entry extends EnvironmentProfile | Variable>(
  before: readonly Entry[],
  after: readonly Entry[],
  now: Entry[],
): Entry[] | undefined {
  let list = now
  for (const id of new Set([...before, ...after].map((entry) => entry.id))) {
    const [old, made, current] = [before, after, now].map((entries) =>
      entries.find((entry) => entry.id === id),
    )
    if (old === made) continue
    if (!sameValue(made && typed(made), current && typed(current))) return undefined
    if (!old) list = list.filter((entry) => entry.id !== id)
    else if (current) list = list.map((entry) => (entry.id === id ? old : entry))
    else list = list.toSpliced(before.indexOf(old), 0, old)
  }
  return list
}

/** An environment that was made, and has got variables since, is no longer only what was made. */
const hasHomeless = (
  { servers, variables }: Pick<VariablesState, 'servers' | 'variables'>,
  now: VariablesState,
): boolean =>
  now.servers.some(
    ({ id }) =>
      !servers.some((server) => server.id === id) && variables.some(({ serverId }) => serverId === id),
  )
