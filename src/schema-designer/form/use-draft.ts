import { useState } from 'react'
import { noteDigits } from '../../openapi/text/long-numbers'
import { sameValue } from '../../openapi/text/same-value'
import { valueToText } from '../model/value-text'
import { useDesigner } from './designer-context'

/**
 * The text that is being typed for a value. It stays as typed while it stands for the value: "2.50" must not turn into
 * "2.5" under the user's hands. Any other value takes its place.
 */
export function useDraft(value: unknown, parse: (text: string) => unknown, indent?: number) {
  const { document } = useDesigner()
  const written = () => valueToText(value, indent, document)
  const [draft, setDraft] = useState(() => ({ text: written(), value }))
  let { text } = draft
  if (!sameValue(draft.value, value)) {
    if (!sameValue(parse(text), value)) text = written()
    setDraft({ text, value })
  }
  function type(typed: string) {
    noteDigits(typed)
    setDraft({ text: typed, value })
  }
  return [text, type] as const
}
