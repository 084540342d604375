import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { defaultTreeLabels, type TreeLabels } from './tree-labels'

/** The tree view's labels in the user's language. It fills in the names itself. */
export function useTreeLabels(): TreeLabels {
  const { t } = useTranslation()
  return useMemo(() => {
    const translated = Object.keys(defaultTreeLabels).map((name) => [
      name,
      t(`common.tree.${name}`, { skipInterpolation: true }),
    ])
    return Object.fromEntries(translated) as TreeLabels
  }, [t])
}
