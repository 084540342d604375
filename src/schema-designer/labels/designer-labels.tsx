import { createContext, type ReactNode, useContext } from 'react'
import texts from '../../locales/en/debug.json'

/** The texts of the form designer; names in double braces are filled in by it. */
export type SchemaEditorLabels = Record<keyof typeof texts.schemaEditor, string>

export const defaultDesignerLabels: SchemaEditorLabels = texts.schemaEditor

const Labels = createContext(defaultDesignerLabels)

export interface SchemaEditorLabelsProviderProps {
  /** A complete set; without it the one from above holds. */
  labels?: SchemaEditorLabels
  children: ReactNode
}

export function SchemaEditorLabelsProvider({ labels, children }: SchemaEditorLabelsProviderProps) {
  const inherited = useDesignerLabels()
  return <Labels value={labels ?? inherited}>{children}</Labels>
}

export const useDesignerLabels = (): SchemaEditorLabels => useContext(Labels)
