/*
 * Draws a design that has no document or live database behind it: its entities are reconciled
 * against an empty document, laid out during rendering and handed to the canvas.
 */
import { ReactFlowProvider } from '@xyflow/react'
import { useMemo } from 'react'
import { type DatabaseDesign, designToEntities } from '../core/design/database-design'
import { reconcileDataModel } from '../core/reconciliation/reconcile'
import type { DialectId } from '../core/sql/dialects'
import { ErCanvas } from './er-canvas'
import { buildErViewModel } from './er-view-model'

/** The tables of a design, to look at. */
export function DesignErDiagram({ plan, dialect }: { plan: DatabaseDesign; dialect: DialectId }) {
  // Laying out is repeated only when the design or dialect changes.
  const viewModel = useMemo(
    () =>
      buildErViewModel(reconcileDataModel({ doc: {}, entities: designToEntities(plan), dialectId: dialect })),
    [plan, dialect],
  )
  return (
    <ReactFlowProvider>
      <ErCanvas viewModel={viewModel} />
    </ReactFlowProvider>
  )
}
