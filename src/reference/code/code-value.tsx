/*
 * Shows one value as highlighted code beside a copy button. The button gets the string before
 * highlighting, so hidden characters that the view names are copied unchanged.
 */
import { useExactDigits } from '../exact-digits'
import { displayValue } from '../model/display-value'
import { CopyCodeButton } from './copy-code-button'
import { HighlightedCode } from './highlighted-code'

/** A value of the document, to be read and copied. */
export function CodeValue({ value, language = 'json' }: { value: unknown; language?: string | undefined }) {
  const code = useExactDigits()(displayValue(value))
  return (
    <div className="kre-oas-code">
      <HighlightedCode code={code} language={language} />
      <CopyCodeButton code={code} />
    </div>
  )
}
