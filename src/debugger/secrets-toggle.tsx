import { useTranslation } from 'react-i18next'
import { Button } from '../ui-kit/button'
import { Eye, EyeOff } from '../ui-kit/icons'

interface SecretsToggleProps {
  shows: boolean
  onChange: (shows: boolean) => void
}

/** Secrets are seen only by those who ask: somebody may look over one's shoulder. */
export function SecretsToggle({ shows, onChange }: SecretsToggleProps) {
  const { t } = useTranslation()
  return (
    <Button
      size="xs"
      variant="ghost"
      leadingIcon={shows ? <EyeOff /> : <Eye />}
      onClick={() => onChange(!shows)}
    >
      {t(shows ? 'debug.hideSecrets' : 'debug.showSecrets')}
    </Button>
  )
}
