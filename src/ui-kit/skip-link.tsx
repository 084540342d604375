import type { RefObject } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from './button'
import './skip-link.css'

/** The first stop of a page for the keyboard: leads past its sidebar. */
export function SkipLink({ content }: { content: RefObject<HTMLElement | null> }) {
  const { t } = useTranslation()
  return (
    <Button className="kr-skip-link" size="xs" onClick={() => content.current?.focus()}>
      {t('common.skipToContent')}
    </Button>
  )
}
