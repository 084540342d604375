import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useLocation, useNavigate } from 'react-router'
import { Modal } from '../../ui-kit/modal'
import { defineMissing, dropUnfilled } from './change-variables'
import { EnvironmentPanel } from './environment-panel'
import { type EnvironmentErrand, openEnvironmentEvent } from './open-environment-dialog'

const route = '/environment'

/** Shows the environments while the address says so, or when somebody asks. The main layout holds one. */
export function EnvironmentDialogHost() {
  const { t } = useTranslation()
  const { pathname, state } = useLocation()
  const navigate = useNavigate()
  const [isAsked, setAsked] = useState(false)
  const [newId, setNewId] = useState<string>()
  /** The ids of variables that somebody is to give a value. */
  const [missing, setMissing] = useState<string[]>([])
  const isRouted = pathname.startsWith(route)

  useEffect(() => {
    function open(event: Event) {
      const errand = (event as CustomEvent<EnvironmentErrand | undefined>).detail
      setNewId(errand?.newId)
      setMissing(defineMissing(errand?.missing ?? []))
      setAsked(true)
    }
    window.addEventListener(openEnvironmentEvent, open)
    return () => window.removeEventListener(openEnvironmentEvent, open)
  }, [])

  function close() {
    setAsked(false)
    setNewId(undefined)
    dropUnfilled(missing)
    setMissing([])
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
      // Whoever comes for a value that is missing types it at once.
      initialFocusEl={() =>
        document.querySelector(
          newId
            ? '.kr-environment-fields input'
            : missing[0]
              ? `[data-variable="${missing[0]}"] textarea`
              : '.kr-variable-row [data-masked]:placeholder-shown',
        )
      }
    >
      <EnvironmentPanel newId={newId} missing={missing[0]} />
    </Modal>
  )
}
