/*
 * Sends rules and a question to a model as two messages and reads one JSON object out of the
 * reply.
 */
import type { AiChatClient } from '../../ai/model/chat-client'
import { extractModelJson } from '../../ai/model/model-json'
import { recordOf } from '../../base/record'
import { type RefusalTexts, reviewFailure } from '../run/review-failure'

const patienceMs = 300_000

/** One question about a project, and the object that a model answers. */
export async function askForJson(
  client: AiChatClient,
  rules: string,
  question: object,
  signal: AbortSignal,
  texts?: RefusalTexts,
): Promise<Record<string, unknown>> {
  const messages = [
    { role: 'system', content: rules },
    { role: 'user', content: JSON.stringify(question) },
  ] as const
  // Only a failed request is reworded here, with the texts of the caller. A failure to read the
  // reply passes through as it is.
  const { content } = await client.requestContent(messages, signal, patienceMs).catch((error) => {
    throw reviewFailure(error, texts)
  })
  return recordOf(extractModelJson(content))
}
