import { type FormEvent, useDeferredValue, useId, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import { listOf, textOf } from '../../base/record'
import type { OpenApiDocument, Operation, Server, Tag } from '../../openapi/document'
import type { NamedBody } from '../../openapi/edit/named-bodies'
import { HTTP_METHODS } from '../../openapi/method'
import type { EndpointLocation } from '../../openapi/move-operation'
import { type Protocol, protocolName } from '../../openapi/operation-protocol'
import { Form } from '../../platform/form'
import { HandInButton } from '../../platform/hand-in-button'
import { SpecDefinitionPreview } from '../../reference/definition/spec-definition-preview'
import { Button } from '../../ui-kit/button'
import { Checkbox } from '../../ui-kit/checkbox'
import { Modal } from '../../ui-kit/modal'
import { NativeSelect } from '../../ui-kit/native-select'
import { Notice } from '../../ui-kit/notice'
import { TextInput } from '../../ui-kit/text-input'
import { BodySelect } from './body-select'
import { FolderPicker } from './folder-picker'
import { folderTree } from './folder-tree'
import { isRequestPath, normalPath } from './request-path'
import { takesBody } from './takes-body'
import './add-to-spec-modal.css'

/** An operation may lie in several; the first is where people look for it. */
export const folderOf = ({ tags }: Operation): string | null => textOf(listOf(tags)[0]) || null

/** Where a quick request is to stand in the document. */
export interface OperationChoice {
  path: string
  /** Lower case. */
  method: string
  title: string
  /** Null for the root. */
  folder: string | null
  newFolders?: { name: string; parent?: string }[]
  /** Something stands at the path and method. */
  overwrite: boolean
  serverUrl?: string
  /** What goes out and comes back: a schema that the document names. */
  requestBody?: NamedBody
  responseBody?: NamedBody
}

export interface AddToSpecModalProps {
  open: boolean
  onClose: () => void
  /** The dialog shows the message of a failure and stays open. */
  onConfirm: (choice: OperationChoice) => void | Promise<void>
  tags: Tag[]
  servers: Server[]
  /** Else it is about a request that is to be saved. */
  title?: string
  initialPath: string
  initialMethod: string
  initialTitle?: string
  /** Null for the root. */
  initialFolder?: string | null
  /** Offered first; without it the dialog asks for no server. */
  serverUrl?: string
  /** The names of those that bodies can have; without a list the dialog asks for no bodies. */
  schemas?: readonly string[]
  protocol?: Protocol
  /** A path as the document has it. */
  spell?: (path: string) => string
  /** What stands at a place already. */
  operationAt?: (place: EndpointLocation) => Operation | undefined
  /** The part of the document that the choice would make. Fails with a message for the user. */
  buildPreview?: (choice: OperationChoice) => OpenApiDocument | undefined
  /** The same part as it stands in the document. */
  original?: (choice: OperationChoice) => OpenApiDocument | undefined
}

/** Asks where in the document a request is to stand, and shows what it will be there. */
export function AddToSpecModal({ open, ...props }: AddToSpecModalProps) {
  const { initialMethod, initialPath, initialTitle, serverUrl } = props
  if (!open) return null
  return <Dialog key={JSON.stringify([initialMethod, initialPath, initialTitle, serverUrl])} {...props} />
}

function Dialog(props: Omit<AddToSpecModalProps, 'open'>) {
  const { tags, servers, protocol = 'http', onClose } = props
  const { t } = useTranslation()
  const form = useId()
  const titleField = useRef<HTMLInputElement>(null)
  const [typedTitle, setTitle] = useState<string>()
  const [method, setMethod] = useState(props.initialMethod.toLowerCase())
  const [typedPath, setTypedPath] = useState(props.initialPath)
  const [serverUrl, setServerUrl] = useState(props.serverUrl)
  const [requestBody, setRequestBody] = useState<NamedBody>()
  const [responseBody, setResponseBody] = useState<NamedBody>()
  const [chosenFolder, setFolder] = useState(props.initialFolder)
  const [newFolders, setNewFolders] = useState<{ name: string; parent?: string }[]>([])
  const [creatingIn, setCreatingIn] = useState<string | null>()
  const [replaces, setReplaces] = useState(false)
  const [error, setError] = useState('')
  const [isSaving, setIsSaving] = useState(false)

  const path = props.spell?.(normalPath(typedPath)) ?? normalPath(typedPath)
  const isValid = isRequestPath(path)
  const known = props.operationAt?.({ path, method })
  const exists = known !== undefined
  // Nobody wants to describe anew what is described.
  const title = typedTitle ?? (known ? textOf(known.summary) : (props.initialTitle ?? ''))
  const folder = chosenFolder ?? (chosenFolder === undefined && known ? folderOf(known) : null)
  const isCreating = creatingIn !== undefined
  const canSave = isValid && !isSaving && !isCreating && (!exists || replaces)
  const isHttp = protocol === 'http' || protocol === 'sse'

  const hasBody = takesBody(method)

  const choice: OperationChoice = {
    folder,
    path,
    method,
    title: title.trim(),
    overwrite: exists,
    ...(newFolders.length > 0 && { newFolders }),
    ...(serverUrl && { serverUrl }),
    ...(hasBody && { requestBody }),
    responseBody,
  }
  const taken = useMemo(
    () => new Set([...tags, ...newFolders].map(({ name }) => name ?? '')),
    [tags, newFolders],
  )
  const folders = useMemo(() => {
    // Many operations name a tag that the document doesn't list.
    const unlisted = folder !== null && !taken.has(folder) ? [{ name: folder }] : []
    return folderTree([...tags, ...newFolders, ...unlisted])
  }, [tags, newFolders, taken, folder])

  /** A consent or a complaint was about the place before. */
  const movedTo = (change: () => void) => {
    change()
    setReplaces(false)
    setError('')
  }
  async function submit(event: FormEvent) {
    event.preventDefault()
    if (!canSave) return
    // React still reads the form at the end of this event: it must not have gone by then.
    await Promise.resolve()
    try {
      const saving = props.onConfirm(choice)
      // Mostly it is done, and the dialog would change its looks only to go.
      if (!saving) return
      setIsSaving(true)
      setError('')
      await saving
    } catch (reason) {
      setError(errorText(reason) || t('addToSpec.saveFailed'))
    }
    setIsSaving(false)
  }

  return (
    <Modal
      open
      onClose={() => !isSaving && onClose()}
      title={props.title ?? t('addToSpec.title')}
      size="lg"
      scroll={false}
      closeOnInteractOutside={false}
      closeOnEscape={!isSaving && !isCreating}
      hideClose={isSaving}
      initialFocusEl={() => titleField.current}
      footer={
        <>
          <Button disabled={isSaving} onClick={onClose}>
            {t('addToSpec.cancel')}
          </Button>
          <HandInButton type="submit" form={form} variant="primary" disabled={!canSave}>
            {t(`addToSpec.${isSaving ? 'saving' : exists ? 'overwrite' : 'confirm'}`)}
          </HandInButton>
        </>
      }
    >
      <div className="kr-add-request">
        <Form name="new operation" id={form} onSubmit={(event) => void submit(event)}>
          <fieldset disabled={isSaving}>
            <label>
              {t('addToSpec.titleLabel')}
              <TextInput
                ref={titleField}
                value={title}
                placeholder={t('addToSpec.titlePlaceholder')}
                onChange={(event) => setTitle(event.target.value)}
              />
            </label>
            <div className="kr-add-request-place">
              {isHttp ? (
                <label>
                  {t('addToSpec.method')}
                  <NativeSelect
                    fluid
                    value={method}
                    onChange={(event) => movedTo(() => setMethod(event.target.value))}
                  >
                    {[...new Set([...HTTP_METHODS.map((name) => name.toLowerCase()), method])].map((name) => (
                      <option key={name} value={name}>
                        {name.toUpperCase()}
                      </option>
                    ))}
                  </NativeSelect>
                </label>
              ) : (
                <label>
                  {t('addToSpec.protocol')}
                  <TextInput readOnly value={protocolName(protocol)} />
                </label>
              )}
              <label>
                {t(isHttp ? 'addToSpec.path' : 'addToSpec.documentPath')}
                <TextInput
                  className="kr-add-request-path"
                  value={typedPath}
                  placeholder="/resource"
                  aria-invalid={!isValid}
                  onChange={({ target: { value } }) =>
                    // Whoever begins with a slash means the one that stands there.
                    movedTo(() => setTypedPath(typedPath === '/' ? value.replace(/^\/\//, '/') : value))
                  }
                  onBlur={() => setTypedPath(path)}
                />
              </label>
            </div>
            {!isValid && <p className="kr-add-request-problem">{t('addToSpec.invalidPath')}</p>}
            {exists && (
              <Notice variant="warning">
                {t('addToSpec.existsWarning')}
                <label className="kr-add-request-consent">
                  <Checkbox checked={replaces} onChange={(event) => setReplaces(event.target.checked)} />
                  {t('addToSpec.replaceConfirm')}
                </label>
              </Notice>
            )}
            {error && <Notice variant="danger">{error}</Notice>}
            {props.serverUrl && (
              <label>
                {t('addToSpec.serverUrl')}
                <NativeSelect fluid value={serverUrl} onChange={(event) => setServerUrl(event.target.value)}>
                  {[...new Set([props.serverUrl, ...servers.map(({ url }) => url)])]
                    .filter((url) => url)
                    .map((url) => (
                      <option key={url}>{url}</option>
                    ))}
                </NativeSelect>
              </label>
            )}
            {props.schemas && (
              <div className="kr-add-request-bodies">
                {hasBody && (
                  <BodySelect
                    label={t('apiOverview.requestBody')}
                    schemas={props.schemas}
                    otherwise={t('debug.schemaEditor.none')}
                    value={requestBody}
                    onChange={setRequestBody}
                  />
                )}
                <BodySelect
                  label={t('scenario.responseBody')}
                  schemas={props.schemas}
                  otherwise={t('debug.schemaEditor.none')}
                  value={responseBody}
                  onChange={setResponseBody}
                />
              </div>
            )}
            <FolderPicker
              folders={folders}
              selected={folder}
              onSelect={setFolder}
              taken={taken}
              creatingIn={creatingIn}
              onCreatingChange={setCreatingIn}
              onCreate={(name, parent) => {
                setNewFolders([...newFolders, parent ? { name, parent } : { name }])
                setFolder(name)
              }}
            />
            <p>
              {t('addToSpec.resultHint', {
                source: t('preview.switchToYaml'),
                update: t('debug.updateSpec'),
              })}
            </p>
          </fieldset>
        </Form>
        <Preview choice={choice} build={props.buildPreview} original={exists ? props.original : undefined} />
      </div>
    </Modal>
  )
}

interface PreviewProps {
  choice: OperationChoice
  build: AddToSpecModalProps['buildPreview']
  original: AddToSpecModalProps['original']
}

function Preview({ choice, build, original }: PreviewProps) {
  // Typing goes first.
  const json = useDeferredValue(previewText(choice, build))
  const before = original?.(choice)
  return (
    <SpecDefinitionPreview
      json={json}
      path={choice.path}
      method={choice.method}
      {...(before && { originalJson: JSON.stringify(before) })}
    />
  )
}

function previewText(choice: OperationChoice, build: PreviewProps['build']): string {
  const { path, method, title, folder } = choice
  try {
    const preview = build?.(choice) ?? {
      paths: { [path]: { [method]: { summary: title, tags: folder ? [folder] : [] } } },
    }
    return JSON.stringify(preview, null, 2)
  } catch (error) {
    return errorText(error)
  }
}
