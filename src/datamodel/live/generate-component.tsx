/*
 * Turns the chosen columns of a live table into a schema, which can be copied as JSON or patched
 * into the active document. A preview computes the patch from the document's text and is kept with
 * that document's id; applying it goes through changeText, which merges again if the text has
 * changed since. A change to the columns or the name drops the preview, so the patch on show
 * belongs to the current input. Failures on either path end up in the one notice above the
 * buttons.
 */
import { useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import { flushEdits } from '../../base/held-edits'
import { changeText } from '../../documents/active-document/edit-document'
import { useKeptForm } from '../../documents/records/use-kept-form'
import { useDocumentStore } from '../../documents/use-document-store'
import { activeDocument } from '../../documents/workspace-document'
import { appToaster } from '../../ui-kit/app-toaster'
import { Button } from '../../ui-kit/button'
import { Check, Copy } from '../../ui-kit/icons'
import { Notice } from '../../ui-kit/notice'
import { TextInput } from '../../ui-kit/text-input'
import { useCopy } from '../../ui-kit/use-copy'
import { componentNameForTable } from '../core/entities/naming'
import { type LiveTable, qualifiedTableName } from '../core/live/live-table'
import { componentSchemaFromLive } from '../core/live/schema-from-live'
import { ColumnChoice } from './column-choice'
import { type ComponentPatch, componentNameIn, patchComponent } from './component-patch'
import { PatchPreview } from './patch-preview'

/** Makes of the columns of a live table a schema of the document. */
export function GenerateComponent({ table }: { table: LiveTable }) {
  const { t } = useTranslation()
  // The initial set is computed on mount only. Other columns in the table reach it because
  // LiveTableSections mounts this component anew when the table changes.
  const [chosen, choose] = useState<ReadonlySet<string>>(() => new Set(table.columns.map(({ name }) => name)))
  const tableName = qualifiedTableName(table)
  const typed = useKeptForm('', `component ${tableName}`, componentNameForTable(tableName))
  const name = typed.value
  const [problem, fail] = useState<string>()
  // The id is kept with the patch because another document may become active while the preview is
  // open.
  const [preview, setPreview] = useState<{ documentId: string; patch: ComponentPatch }>()
  const previewButton = useRef<HTMLButtonElement>(null)
  const { outcome, copy } = useCopy(1600)
  // Undefined when no column is chosen. Both buttons are disabled then, and a new choice closes
  // the preview, which is why show and apply can assert that the schema is there.
  const schema = useMemo(
    () => (chosen.size > 0 ? componentSchemaFromLive(table, [...chosen]) : undefined),
    [table, chosen],
  )

  // The panel goes away together with the button that was pressed in it, so focus returns to the
  // button that opened it.
  const close = () => {
    setPreview(undefined)
    previewButton.current?.focus()
  }
  const startOver = () => {
    fail(undefined)
    setPreview(undefined)
  }

  // The order matters: held edits are flushed before the store is read, so that the patch is built
  // on a text that contains them.
  const show = () => {
    startOver()
    flushEdits()
    const document = activeDocument(useDocumentStore.getState())
    const wanted = name.trim()
    if (!document) return fail(t('database.live.resultOpenSpec'))
    // Letters, digits and underscores, with no digit in front. "Two words" fails because of its
    // space, and a blank name fails too.
    if (!/^[A-Za-z_]\w*$/.test(wanted)) return fail(t('database.live.resultInvalidName'))
    try {
      // An exact name merges into that component. One that differs only in case gets a new name,
      // so "user" beside "User" is previewed as "user2".
      const patch = patchComponent(document.value, componentNameIn(document.value, wanted), schema!)
      setPreview({ documentId: document.id, patch })
    } catch (error) {
      fail(errorText(error) || t('database.live.resultPreviewBuild'))
    }
  }

  const apply = ({ documentId, patch }: NonNullable<typeof preview>) => {
    // The patch was made for another document than the one now in view, so the preview closes and
    // nothing is written.
    if (useDocumentStore.getState().activeId !== documentId) return close()
    // Replaced when the merge is done again, so that the message below counts what was really
    // added and not what the preview promised.
    let { plan } = patch
    try {
      // The callback gets the text of this moment. If it equals the one previewed, the previewed
      // result is used as it stands. A text without a document never equals before, which is then
      // a newly made one, and so takes the second path.
      changeText(documentId, (text) => {
        if (text === patch.before) return patch.after
        // What was typed since the preview stays.
        const newest = patchComponent(text, plan.name, schema!)
        plan = newest.plan
        return newest.after
      })
    } catch (error) {
      return fail(errorText(error) || t('database.live.resultUpdateFailed'))
    }
    // Reached only after a successful change. A failure returns earlier and leaves the typed name
    // for another try.
    typed.forget()
    const count = plan.addedProperties.length
    const message = t(plan.exists ? 'database.live.resultMerged' : 'database.live.resultAdded', {
      name: plan.name,
      count,
    })
    // The new component may take the table from the entity shown here, and these fields with it.
    appToaster.create({ type: 'success', title: message })
    close()
  }

  return (
    <>
      <p>{t('database.live.generateHint')}</p>
      <ColumnChoice
        columns={table.columns}
        chosen={chosen}
        onChoose={(names) => {
          choose(names)
          startOver()
        }}
      />
      <label>
        {t('database.live.componentName')}
        <TextInput
          size="xs"
          value={name}
          onChange={({ target }) => {
            typed.change(target.value)
            startOver()
          }}
        />
      </label>
      {problem && <Notice variant="danger">{problem}</Notice>}
      {preview && <PatchPreview patch={preview.patch} onReject={close} onApply={() => apply(preview)} />}
      <div className="kr-live-actions">
        <Button
          size="xs"
          leadingIcon={outcome === 'copied' ? <Check /> : <Copy />}
          disabled={!schema}
          onClick={() => void copy(JSON.stringify(schema, null, 2))}
        >
          {t(outcome === 'copied' ? 'database.copied' : 'database.live.copySchemaJson')}
        </Button>
        <Button ref={previewButton} size="xs" variant="primary" disabled={!schema} onClick={show}>
          {t('database.live.previewPatch')}
        </Button>
      </div>
    </>
  )
}
