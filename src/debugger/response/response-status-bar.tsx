import { useTranslation } from 'react-i18next'
import { redactSecrets } from '../../request/model/redact-secrets'
import type { SentRequest } from '../../request/model/sent-request'
import { statusTone } from '../../request/model/status-tone'
import { ElapsedTime } from '../../ui-kit/elapsed-time'
import { IconButton } from '../../ui-kit/icon-button'
import { Download, Info } from '../../ui-kit/icons'
import { Popover } from '../../ui-kit/popover'
import './response-status-bar.css'

/** How a run stands, in a few words. */
export interface ResponseStatus {
  /** Of `RunState`, in English: it gives the colour where there is no status code. */
  state?: string
  /** "200 OK", or the state in the user's language. */
  statusText: string
  timeText?: string
  sizeText?: string
  /** While it still runs, in place of the time that it took. */
  since?: number | undefined
  sent?: SentRequest | null
  /** Given where there is an answer that can be saved as a file. */
  onDownload?: (() => void) | undefined
}

export function ResponseStatusBar({
  state,
  statusText,
  timeText,
  sizeText,
  since,
  sent,
  onDownload,
}: ResponseStatus) {
  const { t } = useTranslation()
  const tag = (
    <span className="kr-response-status" data-tone={statusTone(state, statusText)}>
      {statusText}
    </span>
  )
  return (
    <div className="kr-response-status-bar">
      {tag}
      {since !== undefined && <ElapsedTime since={since} />}
      <span>
        {since === undefined && timeText && <bdi>{timeText}</bdi>}
        {since === undefined && timeText && sizeText && ' · '}
        {sizeText && <bdi>{sizeText}</bdi>}
      </span>
      {onDownload && <IconButton icon={<Download />} label={t('ci.downloadFile')} onClick={onDownload} />}
      <Popover
        className="kr-response-details"
        placement="bottom-end"
        title={t('responseStatus.responseDetails')}
        trigger={<IconButton icon={<Info />} label={t('responseStatus.responseDetails')} />}
      >
        <p>{t('responseStatus.requestSummary')}</p>
        {sent && (
          <code>
            {sent.method} {redactSecrets(sent.url)}
          </code>
        )}
        <dl>
          {Object.entries({ responseTime: timeText, size: sizeText, status: tag }).map(([name, value]) => (
            <div key={name}>
              <dt>{t(`responseStatus.${name}`)}</dt>
              <dd>{value || '—'}</dd>
            </div>
          ))}
        </dl>
      </Popover>
    </div>
  )
}
