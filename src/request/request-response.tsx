import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { useLayoutSettingsStore } from '../platform/layout-settings'
import { classNames } from '../ui-kit/class-names'
import { layoutSplitKeys } from '../ui-kit/layout-split-keys'
import { Splitter, SplitterHandle, SplitterPanel } from '../ui-kit/splitter'
import './request-response.css'
import { useCompactWidth } from '../ui-kit/use-compact-width'
import { SettingFocusProvider } from './setting-focus'

const limits = { minSize: 20, maxSize: 80 }

export interface RequestResponseProps {
  request: ReactNode
  response: ReactNode
  className?: string
}

/** A request beside its response, or above it where there is little room. */
export function RequestResponse({ request, response, className }: RequestResponseProps) {
  const { t } = useTranslation()
  const { ref, compact } = useCompactWidth(900)
  const wanted = useLayoutSettingsStore((store) => store.layoutSettings.splitterOrientation)
  const orientation = compact ? 'vertical' : wanted
  return (
    <SettingFocusProvider>
      <div ref={ref} className={classNames('kr-request-response', className)} data-orientation={orientation}>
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
    </SettingFocusProvider>
  )
}
