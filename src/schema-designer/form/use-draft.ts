import { useState } from 'react'
import { sameValue } from '../../openapi/text/same-value'
import { valueToText } from '../model/value-text'

/**
 * The text that is being typed for a value. It stays as typed while it stands for the value: "2.50" must not turn into
 * "2.5" under the user's hands. Any other value takes its place.
 */
export function useDraft(value: unknown, parse: (text: string) => unknown, indent?: number) {
  const [draft, setDraft] = useState(() => ({ text: valueToText(value, indent), value }))
  let { text } = draft
  if (!sameValue(draft.value, value)) {
    if (!sameValue(parse(text), value)) text = valueToText(value, indent)
    setDraft({ text, value })
  }
  return [text, (typed: string) => setDraft({ text: typed, value })] as const
}
