import { isFilled, isRecord } from '../base/record'
import { withoutKeys } from '../openapi/secrets/made-up'
import { asRedacted } from '../openapi/secrets/stand-in'
import { withoutSecrets } from '../openapi/secrets/without-secrets'

/** No title is longer; what follows is not searched for secrets. */
const longest = 120
const searched = 2000

/**
 * What a stored conversation is called in lists: the first thing that the user said, which may be a command with its
 * credentials, or the button that said it. Empty before that.
 */
export function conversationTitle(session: unknown): string {
  const messages = isRecord(session) && Array.isArray(session.messages) ? session.messages : []
  const first = messages.find(
    (message) => message?.role === 'user' && typeof message.content === 'string' && message.content.trim(),
  )
  if (!first) return ''
  const said: string = isFilled(first.title) ? first.title : first.content
  const open = withoutKeys(withoutSecrets(said.trim().slice(0, searched)), asRedacted)
  return open.replace(/\s+/g, ' ').slice(0, longest)
}
