import { memo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { SegmentedControl } from '../../ui-kit/segmented-control'
import { TextInput } from '../../ui-kit/text-input'
import { streamProviderOf } from '../session/model/stream-text'
import { StreamMarkdownPreview } from './stream-markdown-preview'
import { StreamMessageList, type StreamMessageListProps } from './stream-message-list'
import './stream.css'

interface StreamPreviewProps extends StreamMessageListProps {
  /** Where the text stands in each event, for a server whose way of streaming is its own. */
  customPath?: string
  onCustomPathChange?: (path: string) => void
}

/** The first events of a model tell whose they are. */
const telling = 50

/** The text that a model streams, or the events that it arrives in. */
export default memo(function StreamPreview({
  messages,
  forgotten,
  onClear,
  customPath = '',
  onCustomPathChange,
}: StreamPreviewProps) {
  const { t } = useTranslation()
  const [chosen, setChosen] = useState(customPath.trim() ? 'rendered' : undefined)
  // Once there is something to read it stays in view: nobody wants to be switched back.
  if (!chosen && streamProviderOf(messages.slice(0, telling), customPath) !== 'generic') setChosen('rendered')
  const isRendered = chosen === 'rendered'
  return (
    <div className="kr-stream">
      <header>
        <SegmentedControl
          ariaLabel={t('debug.stream.streamViewAria')}
          value={isRendered ? 'rendered' : 'events'}
          onValueChange={setChosen}
          options={[
            { value: 'rendered', label: t('debug.stream.viewRendered') },
            { value: 'events', label: t('debug.stream.viewEvents') },
          ]}
        />
        {isRendered && onCustomPathChange && (
          <TextInput
            size="xs"
            aria-label={t('debug.stream.contentJsonPathAria')}
            placeholder={t('debug.stream.contentJsonPathPh')}
            value={customPath}
            onChange={(event) => onCustomPathChange(event.target.value)}
          />
        )}
        {isRendered && onClear && (
          <Button variant="ghost" size="xs" onClick={onClear}>
            {t('debug.stream.clear')}
          </Button>
        )}
      </header>
      {isRendered ? (
        <StreamMarkdownPreview messages={messages} customPath={customPath} />
      ) : (
        <StreamMessageList messages={messages} forgotten={forgotten} onClear={onClear} />
      )}
    </div>
  )
})
