import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { IconButton } from '../../ui-kit/icon-button'
import { Globe } from '../../ui-kit/icons'
import { useActiveSpec } from '../active-document/active-spec'
import { ServersDialog } from './servers-dialog'

/** Opens the servers of the active document. In version 2.0 their parts lie all over it: there is only its text. */
export function DocumentServers({ iconOnly = false }: { iconOnly?: boolean }) {
  const { t } = useTranslation()
  const [isOpen, setOpen] = useState(false)
  const documentId = useActiveSpec((spec) => spec.documentId)
  const isEditable = useActiveSpec(({ document }) => document !== null && document.swagger === undefined)
  const isBroken = useActiveSpec((spec) => spec.isBroken)
  const label = t('preview.servers')
  if (!isEditable || documentId === null) return null
  return (
    <>
      {iconOnly ? (
        <IconButton icon={<Globe />} label={label} disabled={isBroken} onClick={() => setOpen(true)} />
      ) : (
        <Button leadingIcon={<Globe />} disabled={isBroken} onClick={() => setOpen(true)}>
          {label}
        </Button>
      )}
      {isOpen && <ServersDialog documentId={documentId} onClose={() => setOpen(false)} />}
    </>
  )
}
