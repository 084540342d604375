import { useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { RequestMark } from '../../request/request-mark'
import type { ChatEndpoint } from './chat-endpoints'

interface EndpointPickerProps {
  id: string
  items: readonly ChatEndpoint[]
  marked: number
  onMark: (index: number) => void
  onChoose: (endpoint: ChatEndpoint) => void
}

export const optionId = (listId: string, index: number) => `${listId}-${index}`

/** The operations that an "@" may mean. The field that is typed in keeps the focus. */
export function EndpointPicker({ id, items, marked, onMark, onChoose }: EndpointPickerProps) {
  const { t } = useTranslation()
  const list = useRef<HTMLDivElement>(null)
  useEffect(() => {
    list.current?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest' })
  })
  return (
    <div
      ref={list}
      id={id}
      role="listbox"
      aria-label={t('aiChat.composer.referenceApi')}
      className="kr-composer-picker"
      // The keys belong to the field.
      onMouseDown={(event) => event.preventDefault()}
    >
      {items.length === 0 && <p>{t('aiChat.composer.noMatches')}</p>}
      {items.map((endpoint, index) => (
        // biome-ignore lint/a11y/useKeyWithClickEvents: the field handles the keys
        <div
          key={`${endpoint.method} ${endpoint.path}`}
          id={optionId(id, index)}
          role="option"
          aria-selected={index === marked}
          tabIndex={-1}
          onPointerMove={() => onMark(index)}
          onClick={() => onChoose(endpoint)}
        >
          <RequestMark spoken protocol="http" method={endpoint.method} />
          <code>{endpoint.path}</code>
          {endpoint.summary && <small>{endpoint.summary}</small>}
        </div>
      ))}
    </div>
  )
}
