import { Braces, Plus } from 'lucide-react'
import { type FormEvent, useEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { memberNames } from '../../base/members'
import { isRecord } from '../../base/record'
import { useActiveSpec } from '../../documents/active-document/active-spec'
import { tryToChange } from '../../documents/active-document/edit-document'
import { goBackOnKey, useUndoKeys } from '../../documents/active-document/use-undo-keys'
import type { OpenApiDocument } from '../../openapi/document'
import { schemaHome } from '../../openapi/schema-home'
import { Form } from '../../platform/form'
import { EmptyState } from '../../ui-kit/empty-state'
import { IconButton } from '../../ui-kit/icon-button'
import { Modal } from '../../ui-kit/modal'
import { TextInput } from '../../ui-kit/text-input'
import { TreeView, type TreeViewHandle } from '../../ui-kit/tree/tree-view'
import { useTreeLabels } from '../../ui-kit/tree/use-tree-labels'
import { getAt, type SchemaPath, setAt } from '../model/paths'
import { SchemaDesigner } from '../schema-designer'
import { useDocumentSchema } from './use-document-schema'
import './document-schemas.css'

interface DocumentSchemasDialogProps {
  documentId: string
  onClose: () => void
}

export default function DocumentSchemasDialog({ documentId, onClose }: DocumentSchemasDialogProps) {
  const { t } = useTranslation()
  const labels = useTreeLabels()
  const document = useActiveSpec((spec) => spec.document)
  const home = schemaHome(document)
  const schemas = getAt(document, home)
  const names = useMemo(() => (isRecord(schemas) ? memberNames(schemas) : []), [schemas])
  const nodes = useMemo(() => names.map((name) => ({ id: name, name })), [names])
  const [chosen, setChosen] = useState<string>()
  const shown = chosen !== undefined && names.includes(chosen) ? chosen : names[0]
  const page = useRef<HTMLDivElement>(null)
  useUndoKeys(documentId, page)
  const list = useRef<TreeViewHandle>(null)
  // The list marks what is shown, also where nobody clicked on it.
  useEffect(() => {
    if (list.current?.getSelectedNode()?.id !== shown) list.current?.locateNode(({ id }) => id === shown)
  }, [shown, nodes])

  return (
    <Modal
      open
      onClose={onClose}
      size="xl"
      scroll={false}
      title={t('schemaTree.documentSchemas')}
      // Without any there is nothing to search.
      initialFocusEl={names.length > 0 ? undefined : () => page.current!.querySelector('form input')}
    >
      <div ref={page} className="kr-document-schemas">
        <aside>
          <TreeView
            ref={list}
            nodes={nodes}
            labels={labels}
            searchable
            onSelect={({ name }) => setChosen(name)}
          />
          <NewSchema
            names={names}
            onCreate={(name) => {
              const add = (now: OpenApiDocument) =>
                setAt(now, [...home, name], { type: 'object', properties: {} }) as OpenApiDocument
              if (tryToChange(documentId, 'Adding a schema', add)) setChosen(name)
            }}
          />
        </aside>
        {shown === undefined ? (
          <EmptyState icon={<Braces />} title={t('schemaTree.noSchemas')} />
        ) : (
          <NamedSchema key={shown} documentId={documentId} name={shown} home={home} />
        )}
      </div>
    </Modal>
  )
}

interface NamedSchemaProps {
  documentId: string
  name: string
  home: SchemaPath
}

function NamedSchema({ documentId, name, home }: NamedSchemaProps) {
  const document = useActiveSpec((spec) => spec.document)
  const [schema, change] = useDocumentSchema(documentId, [...home, name])
  return (
    // Hears of the keys in its fields, those of popovers included.
    <section aria-label={name} onKeyDown={(event) => goBackOnKey(documentId, event)}>
      <h3>{name}</h3>
      <SchemaDesigner schema={schema} document={document} onChange={change} isPartOfDocument />
    </section>
  )
}

interface NewSchemaProps {
  names: readonly string[]
  onCreate: (name: string) => void
}

function NewSchema({ names, onCreate }: NewSchemaProps) {
  const { t } = useTranslation()
  const [text, setText] = useState('')
  const name = text.trim()
  // References are addresses: OpenAPI allows no other signs in these names.
  const isPossible = /^[\w.-]+$/.test(name) && !names.includes(name)

  function create(event: FormEvent) {
    event.preventDefault()
    if (!isPossible) return
    onCreate(name)
    setText('')
  }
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
      <IconButton type="submit" icon={<Plus />} label={t('schemaTree.newSchema')} disabled={!isPossible} />
    </Form>
  )
}
