import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { SquareArrowOutUpRight } from '../../ui-kit/icons'
import { openInFile } from '../workbench/review-view'
import { CodeLine } from './code-line'
import { useColoredLines } from './colored-text'
import { languageOfPath } from './language-of-path'
import './related-code.css'

interface RelatedCodeViewProps {
  path: string
  /** Number of the first one. */
  line: number
  content: string
}

/** A few lines of another place. */
export function RelatedCodeView({ content, path, line }: RelatedCodeViewProps) {
  const code = content.trimEnd()
  const tokens = useColoredLines(code, languageOfPath(path))
  return (
    <pre className="kr-related-code">
      {code.split('\n').map((text, index) => (
        <div key={index} data-line={line + index}>
          <CodeLine row={{ text, kind: 'same' }} tokens={tokens[index]} />
        </div>
      ))}
    </pre>
  )
}

export function OpenFullFile({
  place,
  onOpen,
}: {
  place: { path: string; line: number }
  onOpen?: () => void
}) {
  const { t } = useTranslation()
  return (
    <Button
      size="xs"
      variant="ghost"
      leadingIcon={<SquareArrowOutUpRight />}
      onClick={() => {
        onOpen?.()
        openInFile({ path: place.path, line: place.line })
      }}
    >
      {t('qualityReview.openFile')}
    </Button>
  )
}
