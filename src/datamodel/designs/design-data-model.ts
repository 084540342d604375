import type { AiChatClient, RepairPhase } from '../../ai/model/chat-client'
import { languageDirective } from '../../ai/model/language-rule'
import { atOnce } from '../../base/steps'
import { parseSpecCached } from '../../openapi/parse-spec'
import { publicPart } from '../../openapi/secrets/document'
import { secretsOfDocument } from '../../openapi/secrets/secrets-of-document'
import { publicSpecText } from '../../openapi/secrets/spec-text'
import { withoutSecrets } from '../../openapi/secrets/without-secrets'
import { type DatabaseDesign, validateDatabaseDesign } from '../core/design/database-design'
import { DatabaseDesignPrompt } from '../core/design/database-design-prompt'
import { buildSchemaSourceIndex } from '../core/design/schema-source-index'
import { tableSource } from '../core/design/table-source'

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
/** How many times longer a document can be than what tables are made of. */
const mostProse = 20
const patienceMs = 120_000

const repairInstruction =
  'Return the complete corrected database design JSON matching the original contract. Fix every validation error; preserve all tables.'

/** The document without its secrets; of a long one only what tables are made of. */
function sourceOf(spec: string) {
  if (spec.length <= longestSpec) {
    return { spec: publicSpecText(spec), sourceIndex: buildSchemaSourceIndex(spec) }
  }
  // Nobody has to wait for what never gets short enough.
  const document = spec.length > mostProse * longestSpec ? undefined : parseSpecCached(spec)
  const source = JSON.stringify(tableSource(publicPart(document))) ?? spec
  if (source.length > longestSpec) {
    throw new Error(
      'API document exceeds the database design context limit (180 KB), also without its descriptions and examples. Split the document before generating.',
    )
  }
  return { spec: withoutSecrets(source, atOnce(secretsOfDocument(document))) }
}

/** Asks for the tables behind an API: the model's text, which `validateDatabaseDesign` reads. */
export async function designDataModel(
  client: AiChatClient,
  { language, signal, onProgress, ...given }: DesignRequest,
): Promise<string> {
  const rule = languageDirective(language)
  const ask = { ...given, ...sourceOf(given.spec) }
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
