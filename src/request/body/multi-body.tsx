import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { LazyCodeEditor } from '../../editor'
import { Button } from '../../ui-kit/button'
import { EmptyState } from '../../ui-kit/empty-state'
import { FileX2 } from '../../ui-kit/icons'
import { layoutSplitKeys } from '../../ui-kit/layout-split-keys'
import { ScrollStrip } from '../../ui-kit/scroll-strip'
import { useDebugSchemas } from '../editor-schemas/debug-schema-context'
import { type BodyFile, bodyMode, isFileType } from '../model/body-formats'
import { isFormType } from '../model/form-rows'
import { useServerVariables } from '../use-server-variables'
import { AddFormat } from './add-format'
import { noBody, offeredFormats } from './body-formats'
import { FileBody } from './file-body'
import { FormBody } from './form-body'
import { ListAndEditor } from './list-and-editor'
import './multi-body.css'

/** What an owner knows of a body besides its text. */
export interface BodyChoice {
  /** The media types that the operation documents. */
  documented: readonly string[]
  /** Those in which something else was typed. */
  typed: readonly string[]
  /** Shows the body in another format; "None" for no body. What was typed in this one waits. */
  choose: (contentType: string) => void
  /** Goes out in place of the text. */
  file?: BodyFile | undefined
  /** `type`: that of the body which the file belongs to, even if it comes when another one is shown. */
  chooseFile: (file: BodyFile | undefined, type: string) => void
}

export interface MultiBodyProps {
  value: string
  /** The media type; empty or "None" for no body. */
  contentType?: string
  onChange: (text: string, contentType: string) => void
  choice: BodyChoice
  /** Names the request: what was typed can be undone after a look at another one. */
  historyId?: string
  readOnly?: boolean
  /** The environment whose variables form fields offer. */
  serverId?: string
}

/** The body of a request in any format. */
export function MultiBody({
  value,
  contentType = '',
  onChange,
  choice,
  historyId,
  readOnly = false,
  serverId = '',
}: MultiBodyProps) {
  const { t } = useTranslation()
  const { request: schema } = useDebugSchemas()
  const variables = useServerVariables(serverId)
  const type = contentType || noBody
  const { documented, typed, choose, file, chooseFile } = choice
  const [ownTypes, setOwnTypes] = useState<string[]>([])
  const formats = offeredFormats(documented, [...typed, ...ownTypes, type])
  const isFile = file !== undefined || isFileType(type)

  function add(next: string) {
    setOwnTypes([...ownTypes, next])
    choose(next)
  }

  const buttons = formats.map(({ type: each, short }) => {
    const label = typeof short === 'string' ? short : t(short.key)
    const name = each === noBody ? label : each
    return (
      <Button
        key={each}
        size="xs"
        variant="ghost"
        className="kr-body-format"
        title={name}
        aria-label={t('request.body.selectFormat', { label: name })}
        aria-pressed={each === type}
        disabled={readOnly}
        onClick={() => each !== type && choose(each)}
      >
        {label}
      </Button>
    )
  })
  return (
    <ListAndEditor
      split={layoutSplitKeys.multiBody}
      limits={{ minSize: '140px', maxSize: '240px' }}
      list={(compact) => (
        <AddFormat compact={compact} disabled={readOnly} onAdd={add}>
          {compact ? (
            <ScrollStrip role="group" label={t('request.body.formats')} activeKey={type}>
              {buttons}
            </ScrollStrip>
          ) : (
            buttons
          )}
        </AddFormat>
      )}
    >
      {type === noBody ? (
        <EmptyState
          icon={<FileX2 />}
          title={t('request.body.noneTitle')}
          description={t('request.body.noneHint')}
        />
      ) : isFormType(type) ? (
        <FormBody
          key={type}
          value={value}
          type={type}
          readOnly={readOnly}
          serverId={serverId}
          onChange={(text) => onChange(text, type)}
        />
      ) : (
        <>
          {isFile && (
            <FileBody
              key={type}
              file={file}
              readOnly={readOnly}
              onChange={(chosen) => chooseFile(chosen, type)}
            />
          )}
          {(!isFile || (value && !file)) && (
            <LazyCodeEditor
              key={type}
              mode={bodyMode(type)}
              schema={schema}
              variables={variables}
              value={value}
              historyId={historyId && `${historyId}:${type}`}
              readOnly={readOnly}
              onChange={(text) => onChange(text, type)}
            />
          )}
        </>
      )}
    </ListAndEditor>
  )
}
