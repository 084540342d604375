import { LocaleProvider } from '@ark-ui/react/locale'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

/** Around the whole page: tells the controls which way the language runs. */
export function KitProvider({ children }: { children: ReactNode }) {
  const { i18n } = useTranslation()
  return <LocaleProvider locale={i18n.language}>{children}</LocaleProvider>
}
