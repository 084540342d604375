/*
 * Wraps the reference viewer in a localization provider, so that its texts come from the app's
 * translations.
 */
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { Specleaf, SpecleafLocalization, type SpecleafProps } from '../../reference'
import { docsViewerMessages } from './docs-viewer-messages'

export default function TranslatedSpecleaf(props: SpecleafProps) {
  const { t } = useTranslation()
  // Rebuilt only when t changes; other renders hand the provider the same object.
  const messages = useMemo(() => docsViewerMessages(t), [t])
  return (
    <SpecleafLocalization messages={messages}>
      <Specleaf {...props} />
    </SpecleafLocalization>
  )
}
