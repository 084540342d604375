/*
 * Renders a button that opens a dialog on demand. The dialog is mounted only while isOpen is true,
 * so its code loads at the first click and closing discards its state. The error boundary stands
 * inside that condition, so closing removes it as well.
 */
import { lazy, Suspense, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useActiveSpec } from '../../documents/active-document/active-spec'
import { Button } from '../../ui-kit/button'
import { ChunkErrorBoundary } from '../../ui-kit/chunk-error-boundary'
import { Braces } from '../../ui-kit/icons'

const DocumentSchemasDialog = lazy(() => import('./document-schemas-dialog'))

/** Opens the schemas of the active document for designing. */
export function DocumentSchemas({ documentId }: { documentId: string }) {
  const { t } = useTranslation()
  const [isOpen, setIsOpen] = useState(false)
  // This only blocks the button; a dialog that is already open stays when the document breaks.
  const isBroken = useActiveSpec((spec) => spec.isBroken)
  return (
    <>
      <Button
        size="xs"
        variant="ghost"
        leadingIcon={<Braces />}
        disabled={isBroken}
        onClick={() => setIsOpen(true)}
      >
        {t('schemaTree.documentSchemas')}
      </Button>
      {isOpen && (
        <ChunkErrorBoundary scope="document-schemas">
          <Suspense>
            <DocumentSchemasDialog documentId={documentId} onClose={() => setIsOpen(false)} />
          </Suspense>
        </ChunkErrorBoundary>
      )}
    </>
  )
}
