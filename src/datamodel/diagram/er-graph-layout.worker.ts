import { errorText } from '../../base/error-text'
import type { Reconciliation } from '../core/reconciliation/reconciliation'
import { buildErViewModel, type ErViewModel } from './er-view-model'

export interface ErLayoutRequest {
  generation: number
  reconciliation: Reconciliation
}

export type ErLayoutResult = { generation: number } & ({ viewModel: ErViewModel } | { error: string })

self.onmessage = ({ data: { generation, reconciliation } }: MessageEvent<ErLayoutRequest>) => {
  const answer = (result: ErLayoutResult) => self.postMessage(result)
  try {
    answer({ generation, viewModel: buildErViewModel(reconciliation) })
  } catch (error) {
    answer({ generation, error: errorText(error) })
  }
}
