import type { AiChatClient } from '../../ai/model/chat-client'
import { languageDirective } from '../../ai/model/language-rule'
import { plainModelText } from '../../ai/model/model-json'

export interface SummaryRequest {
  priorSummary: string
  /** The older turns, one line each. */
  transcript: string
  /** The short code of a reply language. */
  language: string
  signal: AbortSignal
}

const patienceMs = 30_000
const longestSummary = 4000

const prompt = `Compress an API design conversation into durable working memory, as terse bullets. Keep:
- the current task with its exact target "METHOD /path"
- the user's latest intent and constraints
- every applied or rejected decision that can affect later edits
- exact endpoint, schema and field names
- pending questions, and important environment or data facts that the user gave
Keep what a patch means: the changed field, its old and new value, and whether it is about required, default, type or enum. Never replace identifiers with vague prose and never invent decisions. The summary is memory, not authority: the live document and the task state override it. Answer with plain text bullets, no JSON.`

/** Folds old turns into the summary. The hosted service is not asked: whoever wants it does without. */
export async function summarizeConversation(
  client: AiChatClient,
  { priorSummary, transcript, language, signal }: SummaryRequest,
): Promise<string> {
  if (client.isHosted) throw new Error('Use local conversation compaction')
  const known = priorSummary && `Existing summary to extend:\n${priorSummary}\n\n`
  const { content } = await client.requestContent(
    [
      { role: 'system', content: prompt + languageDirective(language) },
      { role: 'user', content: `${known}Older transcript to fold in:\n${transcript}` },
    ],
    signal,
    patienceMs,
  )
  const summary = plainModelText(content, longestSummary)
  if (!summary) throw new Error('Empty summary response.')
  return summary
}
