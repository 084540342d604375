import { useTranslation } from 'react-i18next'
import { create } from 'zustand'
import { VisibleText } from '../../ui-kit/visible-text'
import { placeText } from '../model/place-text'
import type { CodePlace } from '../model/records'

/** Whoever reads the code of one operation reads that of the next, too. */
const useSourceView = create<{ isOpen: boolean; setOpen: (isOpen: boolean) => void }>()((set) => ({
  isOpen: false,
  setOpen: (isOpen) => set({ isOpen }),
}))

/** The code that an operation was read from. */
export function HandlerSource({ source, place }: { source: string; place?: CodePlace }) {
  const { t } = useTranslation()
  const { isOpen, setOpen } = useSourceView()
  return (
    <details
      className="kr-scan-details"
      open={isOpen}
      onToggle={({ currentTarget }) => setOpen(currentTarget.open)}
    >
      <summary>
        {t('codeScan.reviewViewSource')}
        {place?.file && <code>{placeText(place)}</code>}
      </summary>
      <pre className="kr-scan-code">
        <VisibleText>{source}</VisibleText>
      </pre>
    </details>
  )
}
