/*
 * Offers the active document for download as Markdown or HTML. The state of the run comes from
 * `useDocsExport`: while there is a percentage, the menu is disabled and a button to cancel shows
 * how far it is; an error stands in front of the menu.
 */
import { useTranslation } from 'react-i18next'
import { said } from '../../locales/said'
import { Button } from '../../ui-kit/button'
import { DropdownMenu } from '../../ui-kit/dropdown-menu'
import { Download } from '../../ui-kit/icons'
import type { DocsFormat } from '../export/run-docs-export'
import { useIsBlank } from './active-text'
import { useDocsExport } from './use-docs-export'

export function DownloadMenu() {
  const { t } = useTranslation()
  const { percent, error, download, cancel } = useDocsExport()
  const isBlank = useIsBlank()
  // Compared with `undefined` because 0 percent is a run as well: a plain truth test would leave
  // the menu enabled at the start.
  const isRunning = percent !== undefined
  return (
    <>
      {error && <span role="alert">{said(error)}</span>}
      <DropdownMenu
        ariaLabel={t('docs.export.download')}
        showCheck={false}
        minWidth={176}
        items={[
          { value: 'markdown', label: t('docs.export.markdown') },
          { value: 'html', label: t('docs.export.html') },
        ]}
        onSelect={(format) => void download(format as DocsFormat)}
        trigger={
          <Button leadingIcon={<Download />} disabled={isBlank || isRunning}>
            {t(isRunning ? 'docs.export.preparing' : 'docs.export.download')}
          </Button>
        }
      />
      {isRunning && (
        <Button variant="ghost" onClick={cancel}>
          {`${t('common.cancel')} · ${percent}%`}
        </Button>
      )}
    </>
  )
}
