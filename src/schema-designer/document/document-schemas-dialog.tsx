/*
 * Lets the user list, search, add, rename, delete and design the named schemas of a document. The
 * names are read from the parsed document, while the component itself only remembers which ones
 * were chosen. Adding, renaming and deleting go to the document through tryToChange, which may
 * refuse, and come back as new names once the text has been parsed again. Because that can take a
 * while, the code works out the schema to show from the names that exist now, and looks up a
 * schema to rename in the document as it is at that moment.
 */
import { type FormEvent, useEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { memberNames } from '../../base/members'
import { isRecord } from '../../base/record'
import { useActiveSpec } from '../../documents/active-document/active-spec'
import { tryToChange } from '../../documents/active-document/edit-document'
import { goBackOnKey, useUndoKeys } from '../../documents/active-document/use-undo-keys'
import { RefusedTexts } from '../../documents/records/refused-texts'
import type { OpenApiDocument } from '../../openapi/document'
import { renameSchema } from '../../openapi/edit/rename-schema'
import { schemaHome } from '../../openapi/schema-home'
import { Form } from '../../platform/form'
import { useHandInButton } from '../../platform/hand-in-button'
import { ConfirmActionDialog } from '../../ui-kit/confirm-action-dialog'
import { EmptyState } from '../../ui-kit/empty-state'
import { IconButton } from '../../ui-kit/icon-button'
import { Braces, Plus, Trash2 } from '../../ui-kit/icons'
import { Modal } from '../../ui-kit/modal'
import { TextInput } from '../../ui-kit/text-input'
import { TreeView, type TreeViewHandle } from '../../ui-kit/tree/tree-view'
import { useTreeLabels } from '../../ui-kit/tree/use-tree-labels'
import { getAt, removeAt, type SchemaPath, setAt } from '../model/paths'
import { SchemaDesigner } from '../schema-designer'
import { BufferedInput } from '../tree/buffered-input'
import { useDocumentSchema } from './use-document-schema'
import './document-schemas.css'

interface DocumentSchemasDialogProps {
  documentId: string
  /** Asks for the name of a new one. */
  beginsNew?: boolean
  /** @param shown the schema that was looked at last */
  onClose: (shown?: string) => void
}

export default function DocumentSchemasDialog({
  documentId,
  beginsNew = false,
  onClose,
}: DocumentSchemasDialogProps) {
  const { t } = useTranslation()
  const labels = useTreeLabels()
  const document = useActiveSpec((spec) => spec.document)
  const home = schemaHome(document)
  const schemas = getAt(document, home)
  // A document without schemas gives an empty list. The memo keeps the same array while the
  // schemas are the same, and the effects below depend on that.
  const names = useMemo(() => (isRecord(schemas) ? memberNames(schemas) : []), [schemas])
  const nodes = useMemo(() => names.map((name) => ({ id: name, name })), [names])
  /** The chosen one, and what is shown until a long document has been read again. */
  const [chosen, setChosen] = useState<string[]>([])
  const last = useRef({ names, shown: names[0] })
  // The first chosen name that exists wins, then the one shown last, or its new name, then the
  // first in the document. After Pet is renamed to Animal, chosen is [Animal, Pet]: Pet stays in
  // view until the names include Animal.
  const shown = chosen.find((name) => names.includes(name)) ?? stillThere(last.current, names) ?? names[0]
  // Runs after rendering, so that while rendering last still holds the names from before and
  // stillThere can compare the two lists.
  useEffect(() => {
    last.current = { names, shown }
  }, [names, shown])
  const page = useRef<HTMLDivElement>(null)
  useUndoKeys(documentId, page)
  const list = useRef<TreeViewHandle>(null)
  // The list marks what is shown, also where nobody clicked on it.
  useEffect(() => {
    // Skipped where the click has already selected the node. The nodes are a dependency too, since
    // a new list may have lost the mark though the same schema is shown.
    if (list.current?.getSelectedNode()?.id !== shown) list.current?.locateNode(({ id }) => id === shown)
  }, [shown, nodes])
  /** One that was named just now: what its owner types next are its fields. */
  const newest = useRef<string>(undefined)
  // A new schema may appear only some renders after it was made, so this waits until it is shown.
  // Clearing the mark first makes the focus move once, not each time the schema is visited again.
  useEffect(() => {
    if (shown === undefined || shown !== newest.current) return
    newest.current = undefined
    // A schema without fields is expected to show its empty state, whose button adds the first
    // one; where there is none, the focus stays put.
    page.current!.querySelector<HTMLElement>('section .kr-empty-state button')?.focus()
  }, [shown])

  // True means that the field may keep the name, also when it is unchanged and nothing is written.
  // False refuses a name that has forbidden signs or belongs to another schema.
  function rename(name: string): boolean {
    if (name === shown) return true
    if (!isSchemaName(name) || names.includes(name)) return false
    // Gets the document as it is when the change is made, which may be newer than the one
    // rendered.
    const change = (now: OpenApiDocument) => {
      // A long document may have been renamed in and not be read again yet.
      const current = [...chosen, shown!].find((each) => getAt(now, [...home, each]) !== undefined)
      // Say A became B and is now to become C before the names are read again: shown is still A,
      // chosen is [B, A], and B is what the document has, so B is renamed.
      return renameSchema(now, current!, name)
    }
    const isRenamed = tryToChange(documentId, 'Renaming a schema', change, 'schema name')
    // The old name stays as second choice, or the view would jump to another schema until the new
    // name is in the list.
    if (isRenamed) setChosen([name, shown!])
    return isRenamed
  }

  return (
    <Modal
      open
      onClose={() => onClose(shown)}
      size="xl"
      scroll={false}
      title={t('schemaTree.documentSchemas')}
      // Without any there is nothing to search.
      initialFocusEl={
        names.length > 0 && !beginsNew ? undefined : () => page.current!.querySelector('form input')
      }
    >
      <div ref={page} className="kr-document-schemas">
        <aside>
          <TreeView
            ref={list}
            nodes={nodes}
            labels={labels}
            searchable
            onSelect={({ name }) => setChosen([name])}
          />
          <NewSchema
            names={names}
            onCreate={(name) => {
              // Starts as an object with no fields, written under the path where this document
              // keeps its schemas.
              const add = (now: OpenApiDocument) =>
                setAt(now, [...home, name], { type: 'object', properties: {} }) as OpenApiDocument
              if (!tryToChange(documentId, 'Adding a schema', add)) return
              // Set only once the document has taken the change; a refused one must not leave a
              // focus waiting.
              newest.current = name
              // The earlier choices stay behind the new name and are shown until it turns up in
              // the list.
              setChosen([name, ...chosen])
            }}
          />
        </aside>
        {shown === undefined ? (
          <EmptyState icon={<Braces />} title={t('schemaTree.noSchemas')} />
        ) : (
          // Hears of the keys in its fields, those of popovers included.
          <section aria-label={shown} onKeyDown={(event) => goBackOnKey(documentId, event)}>
            <RefusedTexts documentId={documentId} of={shown}>
              <SchemaTitle documentId={documentId} name={shown} home={home} onRename={rename} />
              <NamedSchema key={shown} documentId={documentId} name={shown} home={home} />
            </RefusedTexts>
          </section>
        )}
      </div>
    </Modal>
  )
}

/** The schema that was shown, also if who works on the file as well has renamed it. */
function stillThere(
  last: { names: readonly string[]; shown?: string },
  names: readonly string[],
): string | undefined {
  if (last.shown === undefined || names.includes(last.shown)) return last.shown
  // Takes the name that now stands in the same place. With Pet shown, [Pet, Owner] turning into
  // [Animal, Owner] gives Animal.
  const name = names[last.names.indexOf(last.shown)]
  // The same length rules out that a schema was added or deleted, and a name that was there before
  // is a neighbour that moved up, not a new name for this one.
  const isRenamed = names.length === last.names.length && name !== undefined && !last.names.includes(name)
  return isRenamed ? name : undefined
}

interface NamedSchemaProps {
  documentId: string
  name: string
  home: SchemaPath
}

/**
 * The caller gives it the name as its key, so another schema mounts a new designer and no state of
 * the previous one is carried over.
 */
function NamedSchema({ documentId, name, home }: NamedSchemaProps) {
  const document = useActiveSpec((spec) => spec.document)
  const [schema, change] = useDocumentSchema(documentId, [...home, name])
  return <SchemaDesigner schema={schema} document={document} onChange={change} isPartOfDocument />
}

interface SchemaTitleProps extends NamedSchemaProps {
  /** False: the name is not accepted. */
  onRename: (name: string) => boolean
}

/** Where a schema is renamed and deleted. */
function SchemaTitle({ documentId, name, home, onRename }: SchemaTitleProps) {
  const { t } = useTranslation()
  // Deleting happens in two steps: the button only opens the question, and the document changes on
  // confirmation.
  const [isAsking, setIsAsking] = useState(false)
  const deleteLabel = t('database.manager.deleteName', { name })
  return (
    <header>
      <BufferedInput
        name="title"
        data-cell="name"
        className="kr-schema-input"
        value={name}
        placeholder=""
        ariaLabel={t('debug.parameterTable.name')}
        invalidHint={t('schemaTree.invalidName')}
        disabled={false}
        onCommit={(text) => onRename(text.trim())}
      />
      <IconButton icon={<Trash2 />} label={deleteLabel} onClick={() => setIsAsking(true)} />
      <ConfirmActionDialog
        open={isAsking}
        title={deleteLabel}
        description={t('schemaTree.deleteSchemaHint')}
        confirmLabel={t('common.delete')}
        onClose={() => setIsAsking(false)}
        onConfirm={() => {
          setIsAsking(false)
          // Removes by path from the current document, so edits made while the question was open
          // are kept.
          const remove = (now: OpenApiDocument) => removeAt(now, [...home, name]) as OpenApiDocument
          tryToChange(documentId, 'Deleting a schema', remove)
        }}
      />
    </header>
  )
}

/** References are addresses: OpenAPI allows no other signs in these names. */
const isSchemaName = (text: string) => /^[\w.-]+$/.test(text)

interface NewSchemaProps {
  names: readonly string[]
  onCreate: (name: string) => void
}

function NewSchema({ names, onCreate }: NewSchemaProps) {
  const { t } = useTranslation()
  const [text, setText] = useState('')
  // Spaces around the name don't count: " Pet " is checked and created as Pet.
  const name = text.trim()
  const isPossible = isSchemaName(name) && !names.includes(name)

  // While the name is malformed or taken nothing happens and the text stays for correction;
  // otherwise the field is emptied for the next one.
  function create(event: FormEvent) {
    event.preventDefault()
    if (!isPossible) return
    onCreate(name)
    setText('')
  }
  // An empty field isn't marked as invalid, though nothing can be created from it. data-own-escape
  // is there only while there is text for Escape to clear; undefined drops the attribute, whereas
  // React would write false out as "false".
  return (
    <Form name="schema" onSubmit={create}>
      <TextInput
        size="xs"
        aria-label={t('schemaTree.newSchema')}
        placeholder={t('schemaTree.newSchema')}
        aria-invalid={name !== '' && !isPossible}
        title={name !== '' && !isPossible ? t('schemaTree.invalidName') : undefined}
        data-own-escape={text !== '' || undefined}
        onKeyDown={({ key }) => key === 'Escape' && setText('')}
        value={text}
        onChange={({ target }) => setText(target.value)}
      />
      <IconButton
        ref={useHandInButton()}
        type="submit"
        icon={<Plus />}
        label={t('schemaTree.newSchema')}
        disabled={!isPossible}
      />
    </Form>
  )
}
