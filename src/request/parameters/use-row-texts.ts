import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'

/** `t` for the many rows of a table, which differ by a name only: each text is looked up once. */
export type RowTexts = (key: string, values?: { name: string }) => string

export function useRowTexts(): RowTexts {
  const { t } = useTranslation()
  return useMemo(() => {
    const texts = new Map<string, string>()
    return (key, values) => {
      const text = texts.get(key) ?? t(key)
      texts.set(key, text)
      return values ? text.replace('{{name}}', () => values.name) : text
    }
  }, [t])
}
