import { Eye, EyeOff } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { Button } from '../ui-kit/button'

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
