import { useDatabaseConnectionStore } from '../../datamodel/connections/database-connection-store'
import { extractEntities } from '../../datamodel/core/entities/extract-entities'

/** The live tables behind an API, with some of their rows, where the user lets the assistant see them. */
export async function buildDatabaseContext(document: unknown): Promise<string | undefined> {
  const { aiContextEnabled, status, ensureAiContext } = useDatabaseConnectionStore.getState()
  if (!aiContextEnabled || status !== 'connected') return undefined
  return (await ensureAiContext(extractEntities(document).map(({ name }) => name))) || undefined
}
