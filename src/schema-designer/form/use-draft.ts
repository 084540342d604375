import { useState } from 'react'
import { useRefusedText } from '../../documents/records/refused-texts'
import { noteDigits } from '../../openapi/text/long-numbers'
import { sameValue } from '../../openapi/text/same-value'
import { valueToText } from '../model/value-text'
import { useDesigner } from './designer-context'

interface Drafted {
  /** Tells the field from the others of its schema. */
  name: string
  value: unknown
  parse: (text: string) => unknown
  isRefused: (text: string) => boolean
  indent?: number
}

/**
 * The text that is being typed for a value. It stays as typed while it stands for the value: "2.50" must not turn into
 * "2.5" under the user's hands. Any other value takes its place.
 */
export function useDraft({ name, value, parse, isRefused, indent }: Drafted) {
  const { document } = useDesigner()
  const written = () => valueToText(value, indent, document)
  const refused = useRefusedText(name)
  const [draft, setDraft] = useState(() => ({ text: refused?.read(value) ?? written(), value }))
  let { text } = draft
  if (!sameValue(draft.value, value)) {
    if (!sameValue(parse(text), value)) text = written()
    setDraft({ text, value })
  }
  function type(typed: string) {
    noteDigits(typed)
    setDraft({ text: typed, value })
    refused?.keep(isRefused(typed) ? typed : undefined, value)
  }
  return { text, type, sound: written }
}
