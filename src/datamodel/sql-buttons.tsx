import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { downloadText } from '../platform/files/download'
import { sanitizeFileName } from '../platform/files/file-name'
import { Button } from '../ui-kit/button'
import { Check, Copy, Download } from '../ui-kit/icons'
import { useCopy } from '../ui-kit/use-copy'

interface SqlButtonsProps {
  sql: string
  /** Of the file, without its ending. */
  name: string
  downloadLabel: ReactNode
}

/** Copy or download a script. */
export function SqlButtons({ sql, name, downloadLabel }: SqlButtonsProps) {
  const { t } = useTranslation()
  const { outcome, copy } = useCopy(1600)
  const isCopied = outcome === 'copied'
  return (
    <>
      {outcome === 'failed' && <span role="alert">{t('database.quick.copyFailed')}</span>}
      <Button
        size="xs"
        leadingIcon={isCopied ? <Check /> : <Copy />}
        disabled={sql === ''}
        onClick={() => void copy(sql)}
      >
        {t(isCopied ? 'database.copied' : 'database.copy')}
      </Button>
      <Button
        size="xs"
        leadingIcon={<Download />}
        disabled={sql === ''}
        onClick={() =>
          downloadText(`${sanitizeFileName(name)}.sql`, `${sql}\n`, 'application/sql;charset=utf-8;')
        }
      >
        {downloadLabel}
      </Button>
    </>
  )
}
