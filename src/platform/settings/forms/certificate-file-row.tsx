import { useTranslation } from 'react-i18next'
import { Button } from '../../../ui-kit/button'
import { IconButton } from '../../../ui-kit/icon-button'
import { X } from '../../../ui-kit/icons'

export const fileName = (path: string) => path.split(/[/\\]/).findLast(Boolean) ?? path

export interface CertificateFileRowProps {
  /** What kind of file it is, in words. */
  kind: string
  path: string
  buttonLabel: string
  onPick: () => void
  onClear: () => void
  disabled?: boolean
}

export function CertificateFileRow(props: CertificateFileRowProps) {
  const { kind, path, buttonLabel, onPick, onClear, disabled = false } = props
  const { t } = useTranslation()
  return (
    <div className="kr-certificate-file">
      <span>{kind}</span>
      <Button
        size="xs"
        onClick={onPick}
        disabled={disabled}
        title={disabled ? t('settings.certificates.browserNote') : undefined}
        aria-label={`${buttonLabel}: ${kind}`}
      >
        {buttonLabel}
      </Button>
      {path && (
        <>
          <span className="kr-certificate-name" title={path}>
            {fileName(path)}
          </span>
          <IconButton
            icon={<X />}
            label={t('settings.certificates.form.clearFile', { kind })}
            onClick={onClear}
          />
        </>
      )}
    </div>
  )
}
