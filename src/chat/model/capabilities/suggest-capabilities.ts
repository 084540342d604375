import { type AiChatClient, RepairFailedError } from '../../../ai/model/chat-client'
import { languageDirective } from '../../../ai/model/language-rule'
import { extractModelJson } from '../../../ai/model/model-json'
import { startOf } from '../../../base/clipped'
import type { MenuPlace } from './capability-actions'
import { capabilityPrompt } from './capability-prompt'

export interface MenuRequest extends MenuPlace {
  /** The inventory of the document. */
  digest: string
  hasEndpoints: boolean
  /** The short code of a reply language. */
  language: string
  /** What the user is after. */
  userHint?: string
  signal?: AbortSignal
}

const patienceMs = 45_000

const repairInstruction =
  'Answer again with only valid JSON, without fences or prose, that matches the capability menu: greeting, subtitle, groups.'

/** Asks a model for a menu, which `buildCapabilityCard` reads; an empty text when there is none. */
export async function suggestCapabilities(
  client: AiChatClient,
  { desktop, hasEndpoints, userHint, digest, language, signal }: MenuRequest,
): Promise<string> {
  const rule = languageDirective(language)
  const ask = {
    platform: desktop ? 'desktop' : 'web',
    hasEndpoints,
    ...(userHint && { userHint: startOf(userHint, 500) }),
    inventory: digest,
  }
  const parse = (reply: string) => {
    extractModelJson(reply)
    return reply
  }
  try {
    return await client.requestWithRepair(
      [
        { role: 'system', content: capabilityPrompt + rule },
        { role: 'user', content: JSON.stringify(ask) },
      ],
      parse,
      repairInstruction + rule,
      signal,
      patienceMs,
    )
  } catch (error) {
    return error instanceof RepairFailedError ? error.raw : ''
  }
}
