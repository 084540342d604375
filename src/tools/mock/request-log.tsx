/*
 * Shows what one running mock has received and lets the user empty that record. The host owns the
 * list: `useHostState` fetches it and fetches it again on changes, and clearing goes to the host
 * first and then reloads, so nothing is edited locally. Each record is drawn by a row that says
 * how the request fared against the documented routes.
 */
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { cutOff } from '../../base/clipped'
import type { MockRequestRecord, RunningMock } from '../../bridge/services/mock'
import { timeText } from '../../locales/written'
import { tellFailure } from '../../platform/tell-failure'
import { RequestMark } from '../../request/request-mark'
import { Button } from '../../ui-kit/button'
import { EmptyState } from '../../ui-kit/empty-state'
import { ListX, ScrollText } from '../../ui-kit/icons'
import { ToolCard } from '../tool-page'
import { useHostState } from './use-host-state'

/**
 * One shared array, so that each render before the first answer gets the same object.
 */
const noRequests: MockRequestRecord[] = []
/**
 * Cuts only what is drawn; the record itself stays whole.
 */
const longestBody = 400

/** The last requests that a mock received, newest first. */
export function RequestLog({ mock: { id, url } }: { mock: RunningMock }) {
  const { t } = useTranslation()
  // Memoized by `id` because the hook starts over, with a new subscription, for every new
  // function. An answer without `requests` gives undefined, which the hook ignores.
  const ask = useMemo(
    () => async () => (await window.mockApi!.requests(id, { limit: 100 })).requests?.toReversed(),
    [id],
  )
  const [requests, reload] = useHostState(ask, noRequests)
  const clear = async () => {
    await tellFailure(window.mockApi!.requests(id, { clear: true }))
    // Must come after the clearing, or the old list could be read once more.
    await reload()
  }
  // Rows are keyed by their distance from the end: three requests have the keys 3, 2, 1, and a
  // fourth on top gets 4 while the others keep theirs.
  return (
    <ToolCard
      title={
        <>
          {t('mockServer.logTitle')} <code>{url}</code>
        </>
      }
      actions={
        <Button
          size="xs"
          leadingIcon={<ListX />}
          disabled={requests.length === 0}
          onClick={() => void clear()}
        >
          {t('mockServer.clear')}
        </Button>
      }
    >
      {requests.length === 0 ? (
        <EmptyState
          size="compact"
          icon={<ScrollText />}
          title={t('mockServer.emptyLogTitle')}
          description={t('mockServer.emptyLogDesc')}
        />
      ) : (
        <ol className="kr-mock-log">
          {requests.map((request, index) => (
            <li key={requests.length - index}>
              <RequestRow request={request} />
            </li>
          ))}
        </ol>
      )}
    </ToolCard>
  )
}

function RequestRow({
  request: { timestamp, method, path, matchedRoute, problems = [], body },
}: {
  request: MockRequestRecord
}) {
  const { t } = useTranslation()
  // A request without a matched route is told as such even if it has problems; only a matched one
  // without problems sets `data-matched` to true.
  return (
    <>
      <div>
        <time>{timeText(timestamp, 'clock')}</time>
        <RequestMark protocol="http" method={method} />
        <code title={path}>{path}</code>
        <small data-matched={Boolean(matchedRoute) && problems.length === 0}>
          {t(
            matchedRoute
              ? problems.length > 0
                ? 'mockServer.notAsDocumented'
                : 'mockServer.matched'
              : 'mockServer.noRoute',
          )}
        </small>
      </div>
      {problems.map((problem) => (
        <p key={problem}>{problem}</p>
      ))}
      {body && (
        <details>
          <summary>{t('mockServer.recordedBody')}</summary>
          <pre>{cutOff(body, longestBody)}</pre>
        </details>
      )}
    </>
  )
}
