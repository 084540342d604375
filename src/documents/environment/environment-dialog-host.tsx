import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useLocation, useNavigate } from 'react-router'
import { Modal } from '../../ui-kit/modal'
import { EnvironmentPanel } from './environment-panel'
import { openEnvironmentEvent } from './open-environment-dialog'

const route = '/environment'

/** Shows the environments while the address says so, or when somebody asks. The main layout holds one. */
export function EnvironmentDialogHost() {
  const { t } = useTranslation()
  const { pathname, state } = useLocation()
  const navigate = useNavigate()
  const [isAsked, setAsked] = useState(false)
  const [newId, setNewId] = useState<string>()
  const isRouted = pathname.startsWith(route)

  useEffect(() => {
    function open(event: Event) {
      setNewId((event as CustomEvent<string | null>).detail ?? undefined)
      setAsked(true)
    }
    window.addEventListener(openEnvironmentEvent, open)
    return () => window.removeEventListener(openEnvironmentEvent, open)
  }, [])

  function close() {
    setAsked(false)
    setNewId(undefined)
    if (isRouted) void navigate((state as { from?: string } | null)?.from ?? '/spec')
  }

  return (
    <Modal
      open={isAsked || isRouted}
      onClose={close}
      title={t('shell.environment.title')}
      description={t('shell.environment.description')}
      size="xl"
      scroll={false}
      // Whoever comes for a secret that is missing types it at once.
      initialFocusEl={() =>
        document.querySelector(
          newId ? '.kr-environment-fields input' : '.kr-variable-row [data-masked]:placeholder-shown',
        )
      }
    >
      <EnvironmentPanel newId={newId} />
    </Modal>
  )
}
