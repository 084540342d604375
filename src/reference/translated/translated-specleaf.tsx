import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { detectVersion } from '../../openapi/version'
import { Specleaf, SpecleafLocalization, type SpecleafProps } from '..'
import { ExactDigits } from '../exact-digits'
import { withActiveDigits } from './active-digits'
import { docsViewerMessages } from './docs-viewer-messages'

export default function TranslatedSpecleaf(props: SpecleafProps) {
  const { t } = useTranslation()
  const messages = useMemo(() => docsViewerMessages(t), [t])
  return (
    <SpecleafLocalization messages={messages}>
      <ExactDigits value={withActiveDigits}>
        {/* A document in progress is shown as it stands, although it may not be valid yet. */}
        <Specleaf autoUpgrade={!detectVersion(props.input)?.startsWith('3.')} {...props} />
      </ExactDigits>
    </SpecleafLocalization>
  )
}
