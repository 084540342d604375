/*
 * Renders the text that a stream of events adds up to as Markdown. Each new list of messages is
 * assembled together with the state of the last time, and the result goes through useNowAndThen,
 * so that Markdown is not laid out again for every piece that arrives. Whether there is text at
 * all is judged by the newest state and not by the delayed one.
 */
import { memo, useEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { EmptyState } from '../../ui-kit/empty-state'
import { FileText } from '../../ui-kit/icons'
import { Markdown } from '../../ui-kit/markdown/markdown'
import type { StreamEvent } from '../session/model/stream-event'
import { assembleStreamText, type StreamTextState } from '../session/model/stream-text'

interface StreamMarkdownPreviewProps {
  messages: readonly StreamEvent[]
  customPath: string
}

export const StreamMarkdownPreview = memo(function StreamMarkdownPreview({
  messages,
  customPath,
}: StreamMarkdownPreviewProps) {
  const { t } = useTranslation()
  // Kept in a ref, as it is input for the next assembly and must not cause a render of its own.
  const last = useRef<StreamTextState>(undefined)
  const { markdown, provider, done } = useMemo(() => {
    last.current = assembleStreamText(last.current, messages, customPath)
    return last.current
  }, [messages, customPath])
  const shown = useNowAndThen(markdown, 120)
  // Emptied messages bring the empty state at once, without waiting for the pause.
  if (!markdown) {
    return (
      <EmptyState
        icon={<FileText />}
        title={t('debug.stream.noRenderableTitle')}
        description={t('debug.stream.noRenderableDescription')}
      />
    )
  }
  return (
    <div className="kr-stream-markdown" data-provider={provider} data-done={done}>
      <Markdown text={shown} math />
    </div>
  )
})

/** A value that changes without pause, followed at a pace that leaves the page room for other work. */
function useNowAndThen<Value>(value: Value, pause: number): Value {
  const [shown, setShown] = useState(value)
  const latest = useRef(value)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  // A running timer is kept and not started anew, so steady changes cannot put the update off for
  // ever. With a pause of 120, values at 0, 50 and 100 ms share one timer, which shows the third
  // at 120. A value at 130 starts the next.
  useEffect(() => {
    latest.current = value
    timer.current ??= setTimeout(() => {
      timer.current = undefined
      setShown(latest.current)
    }, pause)
  }, [value, pause])
  useEffect(
    () => () => {
      clearTimeout(timer.current)
      // Strict mode runs effects, their cleanup and the effects again. If the id of the cleared
      // timer stayed here, ??= would never start another.
      timer.current = undefined
    },
    [],
  )
  return shown
}
