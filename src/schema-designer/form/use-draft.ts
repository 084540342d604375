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
  const [draft, setDraft] = useState(() => ({
    text: refused?.read(value) ?? written(),
    value,
    /** What stood there before the typing. */
    begun: value,
  }))
  let { text, begun } = draft
  if (!sameValue(draft.value, value)) {
    if (!sameValue(parse(text), value)) {
      text = written()
      begun = value
    }
    setDraft({ text, value, begun })
  }
  /** Answers the value that the field has now: the beginning of a text that is refused was none. */
  function type(typed: string): unknown {
    noteDigits(typed)
    const isSound = !isRefused(typed)
    const standing = isSound ? value : begun
    setDraft({ text: typed, value: standing, begun })
    refused?.keep(isSound ? undefined : typed, standing)
    return isSound ? parse(typed) : begun
  }
  return { text, type, sound: written, leave: () => setDraft({ ...draft, begun: value }) }
}
