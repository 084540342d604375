/*
 * Keeps the settings dialog ready and opens it on a shortcut or on a window event, so that callers
 * need no reference to it. Both only set the same state, and a second call while it is open
 * changes nothing.
 */
import { lazy, memo, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { openSettingsEvent } from '../../platform/open-settings'
import { useShortcut } from '../../platform/shortcuts/use-shortcut'
import { ChunkErrorBoundary } from '../../ui-kit/chunk-error-boundary'
import { Modal } from '../../ui-kit/modal'
import { ToolPlaceholder } from '../../ui-kit/placeholders'

/**
 * The module has a named export, but lazy expects a default one.
 */
const WorkspaceSettings = lazy(() =>
  import('./workspace-settings').then((module) => ({ default: module.WorkspaceSettings })),
)

/** The settings dialog, wherever the user calls for it. */
export const SettingsDialogHost = memo(function SettingsDialogHost() {
  const { t } = useTranslation()
  const [open, setOpen] = useState(false)

  useShortcut('view.settings', () => {
    setOpen(true)
    return true
  })
  useEffect(() => {
    const show = () => setOpen(true)
    window.addEventListener(openSettingsEvent, show)
    // Needs the very function that was added, or the listener would outlive the component.
    return () => window.removeEventListener(openSettingsEvent, show)
  }, [])

  return (
    <Modal open={open} onClose={() => setOpen(false)} title={t('settings.title')} size="lg" scroll={false}>
      <ChunkErrorBoundary scope="settings" loading={<ToolPlaceholder />}>
        <WorkspaceSettings />
      </ChunkErrorBoundary>
    </Modal>
  )
})
