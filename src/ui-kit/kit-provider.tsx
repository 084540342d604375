import { LocaleProvider } from '@ark-ui/react/locale'
import { LucideProvider } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

/** Around the whole page: tells the controls which way the language runs, and icons their usual size. */
export function KitProvider({ children }: { children: ReactNode }) {
  const { i18n } = useTranslation()
  return (
    <LocaleProvider locale={i18n.language}>
      <LucideProvider size={16} strokeWidth={1.75}>
        {children}
      </LucideProvider>
    </LocaleProvider>
  )
}
