/*
 * Lets the user draft a design, check it and save it for one document and dialect. The draft is
 * held as text, with a design beside it when that text can be read, and both the table editor and
 * the JSON editor write to that one draft. A request to the model or a manual start fills it, the
 * check decides whether it may be applied, and applying saves it before the kept input is dropped.
 * Closing without cancelling leaves draft and requirements for the next opening.
 */
import { useDeferredValue, useId, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import { useActiveSpec } from '../../documents/active-document/active-spec'
import { useKeptForm } from '../../documents/records/use-kept-form'
import { useDocumentStore } from '../../documents/use-document-store'
import { isBlank } from '../../documents/workspace-document'
import { LazyCodeEditor } from '../../editor'
import { ownMember } from '../../openapi/document'
import { endpointsOf } from '../../openapi/reading/operations'
import { HandInButton } from '../../platform/hand-in-button'
import { Button } from '../../ui-kit/button'
import { Checkbox } from '../../ui-kit/checkbox'
import { Modal } from '../../ui-kit/modal'
import { Notice } from '../../ui-kit/notice'
import { SegmentedControl } from '../../ui-kit/segmented-control'
import { Spinner } from '../../ui-kit/spinner'
import { TextArea } from '../../ui-kit/text-area'
import type { DatabaseDesign } from '../core/design/database-design'
import { type DialectId, sqlDialects } from '../core/sql/dialects'
import { DesignTableEditor } from './design-table-editor'
import { designKey, useDataModelDesignsStore } from './designs-store'
import { checkDraft, type Draft, draftOf, manualDesign, readDraft } from './draft'
import { useDraftRequest } from './use-draft-request'
import './design-dialog.css'

interface DesignDialogProps {
  documentId: string
  dialect: DialectId
  saved: DatabaseDesign | undefined
  onClose: () => void
  onApplied: () => void
}

/** Drafts the tables of an API: by the assistant, by hand, or by both in turn. */
export function DesignDialog({ documentId, dialect, saved, onClose, onApplied }: DesignDialogProps) {
  const { t } = useTranslation()
  // Read live from the store, so an edit made while the dialog is open shows up here and can be
  // compared with the drafted text.
  const spec = useDocumentStore(({ documents }) => documents.find(({ id }) => id === documentId)?.value ?? '')
  /** The text that the draft belongs to. */
  const [draftedSpec, setDraftedSpec] = useState(spec)
  const beginning: Draft = saved ? draftOf(saved) : { text: '' }
  // The dialect is part of the name, so drafts of one document for two dialects don't overwrite
  // each other.
  const kept = useKeptForm(documentId, `design ${dialect}`, beginning, saved ?? null)
  // Another version may have been saved since: what somebody did by hand is not given up for it.
  const draft = kept.older ?? kept.value
  const setDraft = kept.change
  // Only a preference: as long as the draft has no readable design, the JSON editor is shown
  // whatever this says.
  const [tab, setTab] = useState('tables')
  const wishes = useKeptForm(documentId, `wishes ${dialect}`, '')
  const [usesDatabase, setUsesDatabase] = useState(false)
  // Opens by itself only when there is no draft at mounting; afterwards it follows the user's
  // toggling and the steps below.
  const [showsOptions, setShowsOptions] = useState(draft.text === '')
  // Runs when a request yields a draft. One that isn't sound is still taken over, and the JSON tab
  // is opened so that the user can mend it there.
  const request = useDraftRequest((next, isSound) => {
    setDraft(next)
    setShowsOptions(false)
    if (!isSound) setTab('json')
  })
  const { isBusy, error, setError, profile } = request
  // Judged by the text and not by the design: a text that can't be parsed still is a draft, and
  // its editor must stay on screen.
  const hasDraft = draft.text !== ''
  // The check may lag behind typing, which keeps the editor responsive in a long text. So the
  // checked design can be slightly older than the text of the draft.
  const deferredText = useDeferredValue(draft.text)
  // The translator is a dependency because the problem is worded with it.
  const { design, problem } = useMemo(() => checkDraft(deferredText, t), [deferredText, t])
  // Whole texts are compared, so undoing an edit of the document makes the draft usable again.
  const isOutdated = spec !== draftedSpec

  // What is to be refined is the checked design, else the one read from the draft, else the saved
  // one. The catalog is asked for only while a profile is there, since the tick can outlast it.
  const generate = () => {
    setDraftedSpec(spec)
    void request.ask({
      spec,
      dialect,
      instructions: wishes.value,
      withCatalog: usesDatabase && profile !== undefined,
      currentDesign: design ?? draft.design ?? saved,
    })
  }
  // Offered only without a draft and while no request runs, so it replaces nobody's work. It also
  // clears the message of an earlier failed request.
  const begin = () => {
    setDraftedSpec(spec)
    setError('')
    setTab('tables')
    setShowsOptions(false)
    // Goes through the same conversion as a saved design, so text and tables agree from the start.
    setDraft(draftOf(manualDesign(t('database.design.manualSummary'))))
  }
  // Unlike the plain closing of the dialog, this gives up the draft and the requirements for good.
  // Both the cancel button and a successful save end here.
  const discard = () => {
    for (const form of [kept, wishes]) form.forget()
    onClose()
  }
  // The button is disabled while a request runs, when the check finds no design, or when the
  // document has changed.
  const apply = () => {
    try {
      const { save } = useDataModelDesignsStore.getState()
      // Parses the current text and not the deferred design, so the last keystrokes are saved too.
      // The text may have become unreadable since the check, and then this throws.
      save(designKey(documentId, dialect), JSON.parse(draft.text), spec)
    } catch (failure) {
      // Returns before anything is forgotten: the dialog stays open with the draft and says why.
      return setError(errorText(failure))
    }
    // Must come after saving, since a failed save would otherwise have cost the draft.
    discard()
    onApplied()
  }

  return (
    <Modal
      open
      size={hasDraft ? 'xl' : 'md'}
      // A stray Escape costs no work.
      onClose={onClose}
      title={t('database.design.title')}
      description={t('database.design.description')}
      closeOnInteractOutside={false}
      bodyClassName="kr-design-dialog"
      footer={
        <>
          {problem && (
            <p className="kr-design-problem" role="alert">
              {problem}
            </p>
          )}
          <Button onClick={discard}>{t('common.cancel')}</Button>
          {hasDraft && (
            <HandInButton variant="primary" disabled={isBusy || !design || isOutdated} onClick={apply}>
              {t('database.design.apply')}
            </HandInButton>
          )}
        </>
      }
    >
      <DocumentSummary dialect={dialect} />
      {!hasDraft && <p>{t('database.design.inferHint')}</p>}
      <details open={showsOptions} onToggle={(event) => setShowsOptions(event.currentTarget.open)}>
        <summary>{t('database.design.refinementOptions')}</summary>
        <Requirements value={wishes.value} onChange={wishes.change} disabled={isBusy} />
        {profile && (
          <label className="kr-design-catalog">
            <Checkbox
              checked={usesDatabase}
              disabled={isBusy}
              onChange={(event) => setUsesDatabase(event.target.checked)}
            />
            {t('database.design.useDatabase', { name: profile.name })}
          </label>
        )}
        <p>{t('database.design.privacy')}</p>
        <div className="kr-design-actions">
          <Button variant="primary" size="xs" loading={isBusy} disabled={isBlank(spec)} onClick={generate}>
            {t(`database.design.${isBusy ? 'generating' : hasDraft ? 'regenerate' : 'generate'}`)}
          </Button>
          {isBusy ? (
            <Button size="xs" onClick={request.cancel}>
              {t('common.cancel')}
            </Button>
          ) : (
            !hasDraft && (
              <Button size="xs" onClick={begin}>
                {t('database.design.manual')}
              </Button>
            )
          )}
        </div>
      </details>
      {isBusy && (
        <p className="kr-design-busy" role="status">
          <Spinner />
          {t('database.design.progress')}
        </p>
      )}
      {error && (
        <Notice variant="danger" title={t('database.design.failed')}>
          {error}
        </Notice>
      )}
      {hasDraft && isOutdated && <Notice variant="warning">{t('database.design.changed')}</Notice>}
      {kept.older && saved && (
        <Notice variant="warning">
          {t('database.design.olderDraft')}{' '}
          <Button size="xs" disabled={isBusy} onClick={() => setDraft(draftOf(saved))}>
            {t('database.design.useSaved')}
          </Button>
        </Notice>
      )}
      {design && <DesignSummary design={design} />}
      {hasDraft && (
        <>
          <SegmentedControl
            ariaLabel={t('database.design.edit')}
            value={draft.design ? tab : 'json'}
            onValueChange={setTab}
            options={[
              { value: 'tables', label: t('database.design.tableStructure'), disabled: !draft.design },
              { value: 'json', label: 'JSON' },
            ]}
          />
          {draft.design && tab === 'tables' ? (
            <DesignTableEditor
              design={draft.design}
              disabled={isBusy}
              onChange={(next) => setDraft(draftOf(next))}
            />
          ) : (
            <LazyCodeEditor
              framed
              mode="json"
              height={420}
              ariaLabel="JSON"
              value={draft.text}
              readOnly={isBusy}
              onChange={(text) => setDraft(readDraft(text))}
            />
          )}
        </>
      )}
    </Modal>
  )
}

/**
 * Takes title and endpoint count from the parsed active document, not from the text that the
 * dialog looks up by id.
 */
function DocumentSummary({ dialect }: { dialect: DialectId }) {
  const { t } = useTranslation()
  const document = useActiveSpec((state) => state.whole)
  // A title can be any value in a document: an unquoted 2024 in YAML is a number, and then the
  // line falls back to API.
  const title = ownMember(ownMember(document, 'info'), 'title')
  // Typing in the dialog renders often, so the endpoints are counted again only for another
  // document object.
  const count = useMemo(() => endpointsOf(document).length, [document])
  return (
    <p className="kr-design-context">
      <strong>{typeof title === 'string' && title ? title : 'API'}</strong>
      {`${sqlDialects[dialect].label} · ${t('database.design.endpointCount', { count })}`}
    </p>
  )
}

interface RequirementsProps {
  value: string
  disabled: boolean
  onChange: (value: string) => void
}

/**
 * Holds no state: the text lives in the kept form of the dialog and so survives closing.
 */
function Requirements({ value, disabled, onChange }: RequirementsProps) {
  const { t } = useTranslation()
  // Ties the label to the field without a fixed id that could occur twice on a page.
  const id = useId()
  return (
    <>
      <label htmlFor={id}>
        {t('database.design.requirements')}
        <small>{t('database.design.optional')}</small>
      </label>
      <TextArea
        id={id}
        rows={3}
        spellCheck
        placeholder={t('database.design.placeholder')}
        disabled={disabled}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
    </>
  )
}

/**
 * Gets the checked design, so it disappears while the draft has a problem. Assumptions are plain
 * strings that may repeat, which is why their position serves as the key.
 */
function DesignSummary({ design: { summary, assumptions, tables } }: { design: DatabaseDesign }) {
  const { t } = useTranslation()
  return (
    <div className="kr-design-summary">
      <p>
        <strong>{t('database.design.tables', { count: tables.length })}</strong>
        {summary}
      </p>
      {assumptions.length > 0 && (
        <details>
          <summary>{t('database.design.assumptions')}</summary>
          <ul>
            {assumptions.map((assumption, index) => (
              <li key={index}>{assumption}</li>
            ))}
          </ul>
        </details>
      )}
    </div>
  )
}
