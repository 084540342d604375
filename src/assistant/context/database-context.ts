import { useDatabaseConnectionStore } from '../../datamodel/connections/database-connection-store'
import { modelOf } from '../../datamodel/core/design/model-of'
import { savedDesign } from '../../datamodel/designs/saved-model'

/** The live tables behind an API, with some of their rows, where the user lets the assistant see them. */
export async function buildDatabaseContext(
  documentId: string,
  document: unknown,
): Promise<string | undefined> {
  const { aiContextEnabled, status, activeProfile, ensureAiContext } = useDatabaseConnectionStore.getState()
  if (!aiContextEnabled || status !== 'connected') return undefined
  const design = savedDesign(documentId, activeProfile()?.dialect ?? 'mysql')
  const names = modelOf(document, design?.plan).entities.flatMap(({ tableName, name }) => [tableName, name])
  return (await ensureAiContext(names)) || undefined
}
