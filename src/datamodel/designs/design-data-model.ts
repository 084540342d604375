import type { AiChatClient, RepairPhase } from '../../ai/model/chat-client'
import { languageDirective } from '../../ai/model/language-rule'
import { publicSpecText } from '../../openapi/secrets/spec-text'
import { type DatabaseDesign, validateDatabaseDesign } from '../core/design/database-design'
import { DatabaseDesignPrompt } from '../core/design/database-design-prompt'
import { buildSchemaSourceIndex } from '../core/design/schema-source-index'

export interface DesignRequest {
  /** The text of the document. */
  spec: string
  dialect: string
  /** What the business needs, in the user's words. */
  instructions: string
  /** What is to change. */
  currentDesign?: DatabaseDesign
  /** What a connected database has. */
  databaseSchema?: { tables: unknown[]; foreignKeys: unknown[] }
  /** The short code of a reply language. */
  language: string
  signal: AbortSignal
  onProgress?: (phase: RepairPhase) => void
}

const longestSpec = 180_000
const patienceMs = 120_000

const repairInstruction =
  'Return the complete corrected database design JSON matching the original contract. Fix every validation error; preserve all tables.'

/** Asks for the tables behind an API: the model's text, which `validateDatabaseDesign` reads. */
export async function designDataModel(
  client: AiChatClient,
  { language, signal, onProgress, ...given }: DesignRequest,
): Promise<string> {
  if (given.spec.length > longestSpec) {
    throw new Error(
      'API document exceeds the database design context limit (180 KB). Split the document before generating.',
    )
  }
  const rule = languageDirective(language)
  const ask = { ...given, spec: publicSpecText(given.spec), sourceIndex: buildSchemaSourceIndex(given.spec) }
  return client.inTask((task) =>
    task.requestWithRepair(
      [
        { role: 'system', content: DatabaseDesignPrompt + rule },
        { role: 'user', content: JSON.stringify(ask) },
      ],
      (reply) => {
        validateDatabaseDesign(reply)
        return reply
      },
      repairInstruction + rule,
      signal,
      patienceMs,
      {},
      onProgress,
    ),
  )
}
