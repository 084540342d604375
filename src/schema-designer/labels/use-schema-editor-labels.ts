/*
 * Translates each name in the default labels through i18next and keeps the resulting set until the
 * translate function changes.
 */
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { defaultDesignerLabels, type SchemaEditorLabels } from './designer-labels'

/** The form designer's texts in the user's language. */
export function useSchemaEditorLabels(): SchemaEditorLabels {
  const { t } = useTranslation()
  return useMemo(() => {
    // Interpolation is skipped so that names in double braces survive for later filling.
    const translated = Object.keys(defaultDesignerLabels).map((name) => [
      name,
      t(`debug.schemaEditor.${name}`, { skipInterpolation: true }),
    ])
    return Object.fromEntries(translated) as SchemaEditorLabels
  }, [t])
}
