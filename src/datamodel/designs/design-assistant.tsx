/*
 * Shows a button whose label depends on whether a design is already saved for this document and
 * dialect, and mounts the dialog only while it is open. The saved plan is looked up by key and
 * handed to the dialog as its starting point.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { Sparkles } from '../../ui-kit/icons'
import type { DialectId } from '../core/sql/dialects'
import { DesignDialog } from './design-dialog'
import { designKey, useDataModelDesignsStore } from './designs-store'

interface DesignAssistantProps {
  documentId: string
  dialect: DialectId
  onApplied: () => void
}

/** The button that opens the design of a document as a draft. Mount it anew for each design. */
export function DesignAssistant({ documentId, dialect, onApplied }: DesignAssistantProps) {
  const { t } = useTranslation()
  const key = designKey(documentId, dialect)
  const saved = useDataModelDesignsStore(({ designs }) => designs[key]?.plan)
  // Closing unmounts the dialog, so its own state starts afresh at the next opening.
  const [isOpen, setOpen] = useState(false)
  return (
    <>
      <Button size="xs" variant="primary" leadingIcon={<Sparkles />} onClick={() => setOpen(true)}>
        {t(`database.design.${saved ? 'refine' : 'generate'}`)}
      </Button>
      {isOpen && (
        <DesignDialog
          {...{ documentId, dialect, saved }}
          onClose={() => setOpen(false)}
          onApplied={onApplied}
        />
      )}
    </>
  )
}
