/*
 * Lists the running mocks with their addresses and buttons, and shows the routes of the selected
 * one. The parent owns the list, the selection and stopping, while the environments come from the
 * variables store. A route can be opened for testing, which first chooses the mock's environment
 * and then brings its document to the front. The route list is memoized apart from the rest, since
 * the mocks are handed down anew with each request they count.
 */
import { memo, useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import type { RunningMock } from '../../bridge/services/mock'
import { openInTest } from '../../documents/active-document/current-operation'
import { useDocumentStore } from '../../documents/use-document-store'
import { useVariablesStore } from '../../documents/variables/variables-store'
import type { EndpointLocation } from '../../openapi/move-operation'
import { joinUrl } from '../../openapi/server-url'
import { RequestMark } from '../../request/request-mark'
import { Button } from '../../ui-kit/button'
import { EmptyState } from '../../ui-kit/empty-state'
import { IconButton } from '../../ui-kit/icon-button'
import { Check, Copy, FlaskConical, Plus, Server, Square } from '../../ui-kit/icons'
import { useCopy } from '../../ui-kit/use-copy'
import { VirtualList } from '../../ui-kit/virtual-list'
import { CopyButton } from '../copy-button'
import { ToolCard } from '../tool-page'
import { addMockEnvironment, chooseMockEnvironment, hasMockEnvironment } from './mock-environment'

interface RunningMocksProps {
  mocks: RunningMock[]
  /**
   * Has to be an element of `mocks` itself: the list compares by identity, so an equal copy would
   * leave no mock marked and no routes shown.
   */
  selected: RunningMock | undefined
  onSelect: (id: string) => void
  /**
   * Disables the stop button of every mock in the list, not just of the one concerned.
   */
  busy: boolean
  onStop: (id: string) => void
}

export function RunningMocks({ mocks, selected, onSelect, busy, onStop }: RunningMocksProps) {
  const { t } = useTranslation()
  // Subscribed here so that the hint and the add buttons follow when the environments change
  // elsewhere.
  const servers = useVariablesStore((state) => state.servers)

  // The hint appears while at least one mock has no environment yet. With no mocks `some` gives
  // false, and the card has no description.
  return (
    <ToolCard
      title={t('mockServer.runningTitle', { count: mocks.length })}
      description={mocks.some((mock) => !hasMockEnvironment(mock, servers)) && t('mockServer.envHint')}
    >
      {mocks.length === 0 && (
        <EmptyState
          size="compact"
          icon={<Server />}
          title={t('mockServer.emptyRunningTitle')}
          description={t('mockServer.emptyRunningDesc')}
        />
      )}
      <ul className="kr-mocks">
        {mocks.map((mock) => {
          // Adding is possible once: as soon as the store has an environment for this mock, the
          // button is disabled and shows a check mark instead.
          const isAdded = hasMockEnvironment(mock, servers)
          const meta = [
            t('mockServer.routeCount', { count: mock.routes.length }),
            t('mockServer.requestCount', { count: mock.requestCount }),
          ].join(' · ')
          // `|| undefined` leaves the `data-active` attribute out for the other mocks, where a
          // plain false would be written as the text "false" and still match a selector for the
          // attribute.
          return (
            <li key={mock.id} data-active={mock === selected || undefined}>
              <div className="kr-mock">
                <button
                  type="button"
                  aria-pressed={mock === selected}
                  title={t('mockServer.showRoutesAria', { url: mock.url })}
                  onClick={() => onSelect(mock.id)}
                >
                  <strong>
                    <bdi>{mock.url + mock.basePath}</bdi>
                  </strong>
                  <small>
                    {mock.documentName && (
                      <>
                        <bdi>{mock.documentName}</bdi>
                        {' · '}
                      </>
                    )}
                    {meta}
                  </small>
                </button>
                <Button
                  size="xs"
                  leadingIcon={isAdded ? <Check /> : <Plus />}
                  disabled={isAdded}
                  onClick={() => addMockEnvironment(mock)}
                >
                  {t(isAdded ? 'mockServer.inEnvironments' : 'mockServer.addToEnvironment')}
                </Button>
                <Button size="xs" leadingIcon={<Square />} disabled={busy} onClick={() => onStop(mock.id)}>
                  {t('mockServer.stop')}
                </Button>
              </div>
              <div className="kr-mock-hosts">
                <HostChip
                  tag={t('mockServer.localTag')}
                  title={t('mockServer.copyLocalUrl')}
                  url={mock.url + mock.basePath}
                />
                {mock.lanUrl ? (
                  <HostChip tag="LAN" title={t('mockServer.copyLanUrl')} url={mock.lanUrl + mock.basePath} />
                ) : (
                  <small>{t('mockServer.lanUnavailable')}</small>
                )}
              </div>
              {mock === selected && <MockRoutes mock={mock} />}
            </li>
          )
        })}
      </ul>
    </ToolCard>
  )
}

interface HostChipProps {
  tag: string
  title: string
  url: string
}

/**
 * Copies the same text that it shows. The icon changes to a check mark only while `outcome` is
 * 'copied', so a copy that failed is not shown as done.
 */
function HostChip({ tag, title, url }: HostChipProps) {
  const { outcome, copy } = useCopy(1400)
  return (
    <button type="button" title={title} onClick={() => void copy(url)}>
      <small>{tag}</small>
      <code>{url}</code>
      {outcome === 'copied' ? <Check aria-hidden /> : <Copy aria-hidden />}
    </button>
  )
}

/**
 * The position in this list is the sort rank, from 0 for `get` to 6 for `options`. A method that
 * isn't listed ranks -1 and comes before them all.
 */
const methodOrder = ['get', 'post', 'put', 'patch', 'delete', 'head', 'options']
/**
 * `compare` is a getter that gives a bound function, so it can be kept without its collator and
 * reused for every comparison.
 */
const inOrder = new Intl.Collator().compare

/** Each request that a mock gets tells of it anew, mostly with the same routes. */
const MockRoutes = memo(
  RouteList,
  ({ mock: before }, { mock: now }) =>
    before.id === now.id && JSON.stringify(before.routes) === JSON.stringify(now.routes),
)

/**
 * Drawn only through `MockRoutes`, which lets a new `mock` in only if its id or routes differ.
 * Whatever else is read from `mock` here must stay the same for an id, or be added to that
 * comparison.
 */
function RouteList({ mock }: { mock: RunningMock }) {
  const { t } = useTranslation()
  const { url, basePath, routes, documentId } = mock
  /** It may have been removed since. */
  const isThere = useDocumentStore(({ documents }) => documents.some(({ id }) => id === documentId))
  // Sorts by method first and by path within a method: `GET /z` comes before `POST /a` because 0 -
  // 1 is negative, while `GET /a` and `GET /z` give 0 and are left to the collator. `toSorted`
  // copies, so the array in the props stays as it is.
  const sorted = useMemo(() => {
    const place = (method: string) => methodOrder.indexOf(method.toLowerCase())
    return routes.toSorted((a, b) => place(a.method) - place(b.method) || inOrder(a.path, b.path))
  }, [routes])
  // Method and path together make the key, as one path can occur with several methods.
  return (
    <VirtualList
      className="kr-mock-routes"
      label={t('mockServer.showRoutesAria', { url })}
      items={sorted}
      keyOf={({ method, path }) => `${method} ${path}`}
      rowHeight={30}
    >
      {({ method, path, status }) => (
        <div className="kr-mock-route">
          <RequestMark protocol="http" method={method} />
          <code title={path}>{path}</code>
          <small>{status}</small>
          <IconButton
            icon={<FlaskConical />}
            label={t('docsViewer.openInTest')}
            disabled={!isThere}
            onClick={() => void testMocked(mock, { method, path })}
          />
          <CopyButton text={joinUrl(url + basePath, path)} label={t('mockServer.copyLocalUrl')} />
        </div>
      )}
    </VirtualList>
  )
}

/** Whoever tests a mock server's route means that server, and not the real one. */
async function testMocked(mock: RunningMock, route: EndpointLocation) {
  // Chosen before the wait, so the mock's environment is set by the time the request opens. The
  // active document is read from the store again after the wait, as it may differ from the one
  // before.
  chooseMockEnvironment(mock)
  // Its document may not be the one in front.
  await useDocumentStore.getState().select(mock.documentId)
  // One that can't be read says so, and the route is none of another document.
  if (useDocumentStore.getState().activeId === mock.documentId) openInTest(route, true)
}
