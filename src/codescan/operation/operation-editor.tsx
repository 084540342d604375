/*
 * Edits one operation as a draft and hands the whole of it to the caller on saving. The draft
 * lives in the kept form: the section picked in the navigation reads it and answers each edit with
 * a complete new draft through `kept.change`. Comparing the draft with `saved` gives `isDirty`,
 * which is reported upwards and also decides the footer texts and whether saving is possible.
 * Saving waits for `onSave` and only then closes, and closing forgets the kept draft.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import { recordOf } from '../../base/record'
import { RefusedTexts } from '../../documents/records/refused-texts'
import { useKeptForm } from '../../documents/records/use-kept-form'
import type { OpenApiDocument, Operation } from '../../openapi/document'
import { HandInButton } from '../../platform/hand-in-button'
import { Button } from '../../ui-kit/button'
import { Notice } from '../../ui-kit/notice'
import { TextArea } from '../../ui-kit/text-area'
import { TextInput } from '../../ui-kit/text-input'
import { BodySection } from './body-section'
import { ParametersSection } from './parameters-section'
import { ResponsesSection } from './responses-section'
import type { SectionProps } from './section-props'

/**
 * The order of the keys is the order of the navigation. `BasicSection` can be named before it is
 * written because function declarations are hoisted; as a `const` it would fail while the module
 * loads.
 */
const sections = {
  basic: { title: 'scanFlow.basicInfo', Section: BasicSection },
  parameters: { title: 'scanFlow.parameters', Section: ParametersSection },
  body: { title: 'scanFlow.requestBody', Section: BodySection },
  responses: { title: 'scanFlow.responses', Section: ResponsesSection },
} as const
type SectionName = keyof typeof sections

/**
 * The number beside each title. `undefined` renders nothing, while 0 is shown as a 0, so the basic
 * section has no number instead of a misleading one.
 */
const counts: Record<SectionName, (draft: Operation) => number | undefined> = {
  basic: () => undefined,
  // References count here too, although the parameters section leaves them out of the numbers for
  // its locations.
  parameters: ({ parameters }) => parameters?.length ?? 0,
  // Counts media types: a body in `application/json` and `multipart/form-data` shows 2.
  body: ({ requestBody }) => Object.keys(recordOf(requestBody?.content)).length,
  responses: ({ responses }) => Object.keys(recordOf(responses)).length,
}

interface OperationEditorProps {
  document: OpenApiDocument
  /** Which operation it is. */
  name: string
  saved: Operation
  /**
   * A rejection keeps the editor open, with its text above the untouched draft.
   */
  onSave: (edited: Operation) => Promise<void>
  /**
   * Told once after mounting, again whenever the answer flips, and `false` on unmounting.
   */
  onDirtyChange: (isDirty: boolean) => void
  onClose: () => void
}

/** An operation's contract in four sections. Nothing counts before it is saved. */
export function OperationEditor(props: OperationEditorProps) {
  const { document, saved, onSave, onDirtyChange } = props
  const { t } = useTranslation()
  const kept = useKeptForm('', `operation ${props.name}`, saved)
  const draft = kept.value
  const [name, setName] = useState<SectionName>('basic')
  const [isSaving, setIsSaving] = useState(false)
  const [error, setError] = useState('')
  // The identity check spares the work while nothing was touched. The text comparison lets an edit
  // that is typed back count as none. It is exact, though: a summary that was absent, then typed
  // and cleared, is now `''` and still counts as a change.
  const isDirty = draft !== saved && JSON.stringify(draft) !== JSON.stringify(saved)
  // Calls the latest `onDirtyChange` without making it a dependency, so a parent that passes a new
  // function on each render does not trigger the effects again.
  const report = useEffectEvent(onDirtyChange)
  useEffect(() => report(isDirty), [isDirty])
  // Without this a parent would go on believing in unsaved edits after the editor is gone.
  useEffect(() => () => report(false), [])

  // Serves both discarding and the end of a successful save. The draft is forgotten first, because
  // `onClose` may take this component away.
  function close() {
    kept.forget()
    props.onClose()
  }
  // While this runs the form is inert, so the draft on screen stays the one that was sent. `close`
  // stands after the `await` inside the `try`, so a failed save never forgets the draft. Only the
  // failure resets `isSaving`; success ends in closing.
  async function save() {
    setIsSaving(true)
    setError('')
    try {
      await onSave(draft)
      close()
    } catch (failure) {
      setError(errorText(failure))
      setIsSaving(false)
    }
  }

  // The section element is keyed by this name, so switching mounts the next section afresh. State
  // inside a section is lost then, but the draft is not, since it is held here.
  const { title, Section } = sections[name]
  return (
    <>
      {error && <Notice variant="danger">{error}</Notice>}
      <div className="kr-scan-editor" inert={isSaving}>
        <nav aria-label={t('scanFlow.manualEdit')}>
          {Object.entries(sections).map(([each, { title }]) => (
            <button
              key={each}
              type="button"
              aria-current={each === name ? 'page' : undefined}
              onClick={() => setName(each as SectionName)}
            >
              <strong>
                {t(title)}
                <small>{counts[each as SectionName](draft)}</small>
              </strong>
              <span>{t(`scanFlow.editorHint_${each as SectionName}`)}</span>
            </button>
          ))}
        </nav>
        <section key={name} aria-label={t(title)}>
          <RefusedTexts documentId="" of={`operation ${props.name} ${name}`}>
            <Section draft={draft} document={document} onChange={kept.change} />
          </RefusedTexts>
        </section>
      </div>
      <footer>
        <span role="status">{t(isDirty ? 'scanFlow.unsavedHint' : 'scanFlow.editorDraftHint')}</span>
        <Button disabled={isSaving} onClick={close}>
          {t(isDirty ? 'scanFlow.discard' : 'scanFlow.backToPreview')}
        </Button>
        <HandInButton variant="primary" loading={isSaving} disabled={!isDirty} onClick={() => void save()}>
          {t(isSaving ? 'scanFlow.saving' : 'scanFlow.saveEdits')}
        </HandInButton>
      </footer>
    </>
  )
}

/**
 * Missing texts are shown as empty. Clearing a field stores `''` and does not remove the key, and
 * the spread carries over everything this section does not show.
 */
function BasicSection({ draft, onChange }: SectionProps) {
  const { t } = useTranslation()
  return (
    <>
      <label>
        {t('scanFlow.summary')}
        <TextInput
          value={draft.summary ?? ''}
          onChange={({ target }) => onChange({ ...draft, summary: target.value })}
        />
      </label>
      <label>
        {t('scanFlow.description')}
        <TextArea
          rows={4}
          value={draft.description ?? ''}
          onChange={({ target }) => onChange({ ...draft, description: target.value })}
        />
      </label>
    </>
  )
}
