import { type ReactNode, useContext, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useLayoutSettingsStore } from '../platform/layout-settings'
import { classNames } from '../ui-kit/class-names'
import { layoutSplitKeys } from '../ui-kit/layout-split-keys'
import { SegmentedControl } from '../ui-kit/segmented-control'
import { Splitter, SplitterHandle, SplitterPanel } from '../ui-kit/splitter'
import './request-response.css'
import { useCompactWidth } from '../ui-kit/use-compact-width'
import { SettingFocusContext, SettingFocusProvider } from './setting-focus'
import { LacksValueContext, LastRunContext } from './submit-request'

const limits = { minSize: 20, maxSize: 80 }

export interface RequestResponseProps {
  request: ReactNode
  response: ReactNode
  className?: string
}

/** With less height, what is above a body and below it would leave that a line or none. */
const lowest = 400

/** A request beside its response, or above it where there is little room; where there is less, they take turns. */
export const RequestResponse = (props: RequestResponseProps) => (
  <SettingFocusProvider>
    <Panes {...props} />
  </SettingFocusProvider>
)

function Panes({ request, response, className }: RequestResponseProps) {
  const { t } = useTranslation()
  const { ref, compact, low } = useCompactWidth(900, lowest)
  const wanted = useLayoutSettingsStore((store) => store.layoutSettings.splitterOrientation)
  const orientation = compact ? 'vertical' : wanted
  const takeTurns = low && orientation === 'vertical'

  const [front, setFront] = useState<'request' | 'response'>('request')
  const { sentAt } = useContext(LastRunContext)
  const lacksValue = useContext(LacksValueContext)
  const { target, open } = useContext(SettingFocusContext)
  const [followed, setFollowed] = useState({ sentAt, target })
  if (followed.sentAt !== sentAt || followed.target !== target) {
    setFollowed({ sentAt, target })
    setFront(followed.target === target ? 'response' : 'request')
  }
  /** Who comes back to a request finds it as it was, without being led anywhere. */
  const [known] = useState(sentAt)
  useEffect(() => {
    if (lacksValue && sentAt !== known) open('value')
  }, [lacksValue, sentAt])
  // In a low window the answer may come below the edge.
  useEffect(() => {
    if (takeTurns && sentAt !== known) ref.current!.scrollIntoView({ block: 'nearest' })
  }, [sentAt])
  return (
    <div
      ref={ref}
      className={classNames('kr-request-response', className)}
      data-orientation={orientation}
      data-front={takeTurns ? front : undefined}
    >
      {takeTurns && (
        <SegmentedControl
          fluid
          value={front}
          onValueChange={(next) => setFront(next as typeof front)}
          options={[
            { value: 'request', label: t('scenario.tabRequest') },
            { value: 'response', label: t('scenario.tabResponse') },
          ]}
        />
      )}
      <Splitter
        {...layoutSplitKeys.requestResponse}
        orientation={orientation}
        panels={[
          { id: 'request', ...limits },
          { id: 'response', ...limits },
        ]}
      >
        <SplitterPanel id="request">{request}</SplitterPanel>
        <SplitterHandle id="request:response" label={t('debug.resizePanesAria')} />
        <SplitterPanel id="response">{response}</SplitterPanel>
      </Splitter>
    </div>
  )
}
