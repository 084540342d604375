import type { AiChatClient, RepairPhase } from '../../ai/model/chat-client'
import { languageDirective } from '../../ai/model/language-rule'
import { isRecord } from '../../base/record'
import { inSteps } from '../../base/steps'
import { readText } from '../../documents/read-document'
import { i18n } from '../../locales/i18n'
import { wholeOf } from '../../openapi/reading/whole-document'
import { publicPart } from '../../openapi/secrets/document'
import { secretsOfDocument, withoutKnown } from '../../openapi/secrets/secrets-of-document'
import { publicSpecText } from '../../openapi/secrets/spec-text'
import { type DatabaseDesign, validateDatabaseDesign } from '../core/design/database-design'
import { DatabaseDesignPrompt } from '../core/design/database-design-prompt'
import { buildSchemaSourceIndex, type SchemaSourceEntry } from '../core/design/schema-source-index'
import { documentSource, mostReferencedSource } from '../core/design/table-source'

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

/** What a model gets of the document, and what is to be said of that. */
interface Source {
  ask: { spec: string; sourceIndex?: SchemaSourceEntry[] }
  omission?: string
}

/** The document without its secrets; of a long one only what tables are made of, as far as there is room. */
async function sourceOf(spec: string): Promise<Source> {
  const written = await readText(spec).catch(() => undefined)
  const document = isRecord(written) ? wholeOf(written) : undefined
  // With what stands in other files; else as it is written, which is shorter.
  const text = document === written || !document ? spec : JSON.stringify(document)
  if (text.length <= longestSpec) {
    return { ask: { spec: publicSpecText(text), sourceIndex: buildSchemaSourceIndex(document) } }
  }
  if (!document) throw new Error(i18n.t('database.quick.invalidSpec'))
  const secrets = await inSteps(secretsOfDocument(document))
  const textOf = (source: unknown) => JSON.stringify(withoutKnown(publicPart(source), secrets))
  const whole = await inSteps(documentSource(document))
  if (JSON.stringify(whole).length <= longestSpec) return { ask: { spec: textOf(whole) } }
  const { source, shown, all } = await inSteps(mostReferencedSource(document, longestSpec))
  return {
    ask: { spec: textOf(source) },
    omission: i18n.t('database.design.omission', { shown, all }),
  }
}

/** Asks for the tables behind an API. What could not be sent stands first among the assumptions. */
export async function designDataModel(
  client: AiChatClient,
  { language, signal, onProgress, ...given }: DesignRequest,
): Promise<{ design: DatabaseDesign; omission?: string }> {
  const rule = languageDirective(language)
  const { ask, omission } = await sourceOf(given.spec)
  signal.throwIfAborted()
  const design = await client.inTask((task) =>
    task.requestWithRepair(
      [
        { role: 'system', content: DatabaseDesignPrompt + rule },
        { role: 'user', content: JSON.stringify({ ...given, ...ask }) },
      ],
      validateDatabaseDesign,
      repairInstruction + rule,
      signal,
      patienceMs,
      {},
      onProgress,
    ),
  )
  if (!omission) return { design }
  // A design that is refined has it already.
  const others = design.assumptions.filter((assumption) => assumption !== omission)
  return { design: { ...design, assumptions: [omission, ...others] }, omission }
}
