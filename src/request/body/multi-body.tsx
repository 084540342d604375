import { FileX2 } from 'lucide-react'
import { useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { LazyCodeEditor } from '../../editor'
import { Button } from '../../ui-kit/button'
import { EmptyState } from '../../ui-kit/empty-state'
import { layoutSplitKeys } from '../../ui-kit/layout-split-keys'
import { ScrollStrip } from '../../ui-kit/scroll-strip'
import { useDebugSchemas } from '../editor-schemas/debug-schema-context'
import { isFormType } from '../model/form-rows'
import { useServerVariables } from '../use-server-variables'
import { AddFormat } from './add-format'
import { type BodyFormat, bodyFormats, noBody } from './body-formats'
import { FormBody } from './form-body'
import { ListAndEditor } from './list-and-editor'
import './multi-body.css'

export interface MultiBodyProps {
  value: string
  /** The media type; empty or "None" for no body. */
  contentType?: string
  onChange: (text: string, contentType: string) => void
  /** Names the request: what was typed can be undone after a look at another one. */
  historyId?: string
  readOnly?: boolean
  /** The environment whose variables form fields offer. */
  serverId?: string
}

/** The body of a request in any format. Each format keeps what was typed in it while the editor is open. */
export function MultiBody({
  value,
  contentType = '',
  onChange,
  historyId,
  readOnly = false,
  serverId = '',
}: MultiBodyProps) {
  const { t } = useTranslation()
  const { request: schema } = useDebugSchemas()
  const variables = useServerVariables(serverId)
  const type = contentType || noBody
  const texts = useRef(new Map<string, string>())
  const [ownTypes, setOwnTypes] = useState<BodyFormat[]>([])
  const formats = [...bodyFormats, ...ownTypes]

  function choose(next: string) {
    texts.current.set(type, value)
    onChange(texts.current.get(next) ?? '', next)
  }
  function add(next: string) {
    if (!formats.some((format) => format.type === next)) {
      setOwnTypes([...ownTypes, { type: next, short: next }])
    }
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
        onClick={() => choose(each)}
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
        <LazyCodeEditor
          key={type}
          mode={formats.find((format) => format.type === type)?.mode ?? 'text'}
          schema={schema}
          variables={variables}
          value={value}
          historyId={historyId && `${historyId}:${type}`}
          readOnly={readOnly}
          onChange={(text) => onChange(text, type)}
        />
      )}
    </ListAndEditor>
  )
}
