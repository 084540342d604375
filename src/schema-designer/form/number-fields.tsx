/*
 * Turns a list of schema keywords into number inputs. Each input reads its value from `schema`
 * under the keyword and reports a parsed change as a patch with that one keyword, so that the
 * inputs do not touch each other's values.
 */
import { useDesignerLabels } from '../labels/designer-labels'
import { parseOptionalNumber } from '../model/value-text'
import { DraftField } from './draft-field'
import type { SectionProps } from './section'
import { valueTextError } from './typed-value-input'

interface NumberFieldsProps<Keyword extends string> extends SectionProps {
  keywords: readonly Keyword[]
  /** A keyword without one stands for itself. */
  labels?: Record<Keyword, string>
}

/** An input for each keyword that takes a number. */
export function NumberFields<Keyword extends string>(props: NumberFieldsProps<Keyword>) {
  // These labels only word the error message. The captions come from `props.labels`; the object
  // editor passes none, so its fields are captioned `minProperties` and `maxProperties`.
  const labels = useDesignerLabels()
  // The keyword is also the React key, so a list must not name one twice.
  return props.keywords.map((keyword) => (
    <DraftField
      key={keyword}
      label={props.labels?.[keyword] ?? keyword}
      inputMode="decimal"
      value={props.schema[keyword]}
      parse={parseOptionalNumber}
      errorOf={(text) => valueTextError('number', text, labels)}
      onChange={(value) => props.change({ [keyword]: value })}
    />
  ))
}
