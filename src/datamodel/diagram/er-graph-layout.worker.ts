/*
 * Builds the view model of a reconciliation off the main thread, one answer for each request.
 */
import { errorText } from '../../base/error-text'
import type { Reconciliation } from '../core/reconciliation/reconciliation'
import { buildErViewModel, type ErViewModel } from './er-view-model'

export interface ErLayoutRequest {
  generation: number
  reconciliation: Reconciliation
  shape?: number
}

export type ErLayoutResult = { generation: number } & ({ viewModel: ErViewModel } | { error: string })

// The generation goes back unchanged, so the receiver can tell which request an answer belongs to.
// A failed layout is answered too, as text.
self.onmessage = ({ data: { generation, reconciliation, shape } }: MessageEvent<ErLayoutRequest>) => {
  const answer = (result: ErLayoutResult) => self.postMessage(result)
  try {
    answer({ generation, viewModel: buildErViewModel(reconciliation, shape) })
  } catch (error) {
    answer({ generation, error: errorText(error) })
  }
}
