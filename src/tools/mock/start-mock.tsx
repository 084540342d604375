/*
 * Draws the form that starts a mock, with an optional list for changing the answer of single
 * routes. The form's values belong to the parent: each field reports a partial change through
 * `onChange`, and only the opened state of the list is kept here. The routes are derived from the
 * chosen document, and when they change, drafts for routes that no longer exist are dropped.
 * Nothing is checked here; fields hold text as typed, and a failure comes back as `error`.
 */
import { useEffect, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { RequestMark } from '../../request/request-mark'
import { Button } from '../../ui-kit/button'
import { Play } from '../../ui-kit/icons'
import { Notice } from '../../ui-kit/notice'
import { TextArea } from '../../ui-kit/text-area'
import { TextInput } from '../../ui-kit/text-input'
import { VirtualList } from '../../ui-kit/virtual-list'
import { Disclosure } from '../disclosure'
import type { useDocumentChoice } from '../document-choice'
import { ToolCard, ToolField } from '../tool-page'
import { type MockableRoute, mockableRoutes } from './mockable-routes'
import type { MockForm, OverrideDraft, OverrideDrafts } from './start-options'

interface StartMockProps {
  choice: ReturnType<typeof useDocumentChoice>
  form: MockForm
  /**
   * Takes only the fields that change, so the parent has to merge them into the form.
   */
  onChange: (change: Partial<MockForm>) => void
  busy: boolean
  error: string
  onStart: () => void
}

export function StartMock({ choice, form, onChange, busy, error, onStart }: StartMockProps) {
  const { t } = useTranslation()
  // Memoized because the effect below runs whenever this array is a new one.
  const routes = useMemo(() => mockableRoutes(choice.read?.document), [choice.read])
  const [isOpen, setOpen] = useState(false)

  // The effect below removes drafts of routes that are gone. It waits for `choice.read`, because
  // until then `routes` is empty and every draft would be lost. It reports a change only if
  // `withRoutes` returned another object, which spares the parent a needless update.
  const { overrides } = form
  // Counts drafts that change something. One with the status 404 and one with a body of mere
  // spaces give 1. A row that was filled and emptied again keeps its draft but no longer counts.
  // The status needs no trimming here, as its input stores it trimmed.
  const simulated = Object.values(overrides).filter(({ status, body }) => status || body.trim()).length
  useEffect(() => {
    const kept = withRoutes(overrides, routes)
    if (choice.read && kept !== overrides) onChange({ overrides: kept })
  }, [routes])

  // The hidden submit button lets Enter start the mock from any of the fields, since a browser
  // doesn't submit a form with several text fields and no such button. The route list is mounted
  // only while open; what was typed survives closing it because it lies in the form.
  return (
    <ToolCard title={t('mockServer.startSection')}>
      <form
        className="kr-tool-fields"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault()
          onStart()
        }}
      >
        <ToolField label={t('mockServer.port')}>
          <TextInput
            inputMode="numeric"
            placeholder={t('mockServer.auto')}
            value={form.port}
            onChange={({ target }) => onChange({ port: target.value.trim() })}
          />
        </ToolField>
        <ToolField label={t('mockServer.basePath')}>
          <TextInput
            placeholder={t('mockServer.basePathPlaceholder')}
            value={form.basePath}
            onChange={({ target }) => onChange({ basePath: target.value })}
          />
        </ToolField>
        <ToolField label={t('mockServer.latency')}>
          <TextInput
            inputMode="numeric"
            placeholder="0"
            value={form.latencyMs}
            onChange={({ target }) => onChange({ latencyMs: target.value.trim() })}
          />
        </ToolField>
        <button type="submit" hidden />
      </form>
      {routes.length > 0 && (
        <Disclosure open={isOpen} onToggle={setOpen}>
          {t('mockServer.simulate')}
          {simulated > 0 && ` (${simulated})`}
        </Disclosure>
      )}
      {isOpen && routes.length > 0 && (
        <VirtualList
          className="kr-mock-overrides"
          label={t('mockServer.simulate')}
          items={routes}
          keyOf={({ key }) => key}
          rowHeight={60}
        >
          {(route) => (
            <OverrideRow
              route={route}
              draft={overrides[route.key]}
              onChange={(draft) => onChange({ overrides: { ...overrides, [route.key]: draft } })}
            />
          )}
        </VirtualList>
      )}
      {error && <Notice variant="danger">{error}</Notice>}
      <Button
        variant="primary"
        leadingIcon={<Play />}
        loading={busy}
        disabled={!window.mockApi || !choice.chosen}
        title={window.mockApi ? undefined : t('mockServer.desktopNotice')}
        onClick={onStart}
      >
        {t('mockServer.startMock')}
      </Button>
    </ToolCard>
  )
}

/** Without what was typed for routes that are gone; the same object when none is. */
function withRoutes(drafts: OverrideDrafts, routes: MockableRoute[]): OverrideDrafts {
  const keys = new Set(routes.map(({ key }) => key))
  const kept = Object.entries(drafts).filter(([key]) => keys.has(key))
  // Filtering can only remove entries, so an equal count means that none is gone. With drafts for
  // `GET /a` and `GET /b` and only `GET /a` left among the routes, 1 differs from 2 and a new
  // object is built.
  return kept.length === Object.keys(drafts).length ? drafts : Object.fromEntries(kept)
}

interface OverrideRowProps {
  route: MockableRoute
  draft: OverrideDraft | undefined
  onChange: (draft: OverrideDraft) => void
}

/**
 * A route has no draft until something is typed. The empty default keeps both inputs controlled,
 * and the first character of a status creates the whole draft, such as status '4' with an empty
 * body.
 */
function OverrideRow({ route, draft = { status: '', body: '' }, onChange }: OverrideRowProps) {
  const { t } = useTranslation()
  const { key, method, path, status } = route
  // The documented status is only the placeholder, so leaving the field empty overrides nothing.
  return (
    <div className="kr-mock-override">
      <RequestMark protocol="http" method={method} />
      <code title={path}>{path}</code>
      <TextInput
        size="xs"
        inputMode="numeric"
        placeholder={String(status)}
        aria-label={t('mockServer.statusOverrideAria', { route: key })}
        value={draft.status}
        onChange={({ target }) => onChange({ ...draft, status: target.value.trim() })}
      />
      <TextArea
        size="xs"
        rows={2}
        placeholder={t('mockServer.bodyPlaceholder')}
        aria-label={t('mockServer.bodyOverrideAria', { route: key })}
        value={draft.body}
        onChange={({ target }) => onChange({ ...draft, body: target.value })}
      />
    </div>
  )
}
