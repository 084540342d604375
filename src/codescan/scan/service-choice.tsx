/*
 * Lets the user narrow a scan to one program of a folder or widen it to all of them. The selection
 * is worked out from `root` at each render, so a choice shows only after the caller has passed the
 * new folder back.
 */
import { useTranslation } from 'react-i18next'
import { Select } from '../../ui-kit/select'
import type { LiveScan } from './live-scan'

interface ServiceChoiceProps {
  services: NonNullable<LiveScan['services']>
  /** The folder that is shown now. */
  root: string
  disabled: boolean
  /**
   * Gets the folder as it stands in `services`, or an empty string for all of them.
   */
  onChoose: (folder: string) => void
}

/** Several programs of one folder are one API or several: only its user knows. */
export function ServiceChoice({ services, root, disabled, onChoose }: ServiceChoiceProps) {
  const { t } = useTranslation()
  const { all } = services
  // `C:\shop\api` is compared as `C:/shop/api` and ends with `/api`. The slash in front keeps
  // `/shop/myapi` from matching `api`.
  const chosen = all.find(({ folder }) => root.replaceAll('\\', '/').endsWith(`/${folder}`))
  return (
    <div className="kr-scan-services">
      <span>{t('codeScan.services')}</span>
      <Select
        ariaLabel={t('codeScan.services')}
        value={root === services.root ? '' : (chosen?.folder ?? '')}
        onValueChange={onChoose}
        disabled={disabled}
        options={[
          { value: '', label: t('codeScan.allServices') },
          ...all.map(({ folder, routes }) => ({ value: folder, label: `${folder} · ${routes}` })),
        ]}
      />
    </div>
  )
}
