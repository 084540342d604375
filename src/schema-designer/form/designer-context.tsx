import { createContext, type ReactNode, useContext } from 'react'
import type { Schema } from '../../openapi/document'

export interface NestedEditor {
  schema: Schema
  /** From the schema that holds it. */
  path: readonly string[]
  onChange: (schema: Schema) => void
}

export interface DesignerSurroundings {
  /** Where references lead. */
  document: unknown
  disabled: boolean
  /** Draws the designer of a part of the schema. */
  renderEditor: (editor: NestedEditor) => ReactNode
}

export const DesignerContext = createContext<DesignerSurroundings | null>(null)

export const useDesigner = (): DesignerSurroundings => useContext(DesignerContext)!
