import { type RefObject, useEffect, useRef, useState } from 'react'
import type { Reconciliation } from '../core/reconciliation/reconciliation'
import type { ErLayoutRequest, ErLayoutResult } from './er-graph-layout.worker'
import { buildErViewModel, type ErViewModel } from './er-view-model'

/** From so many tables on the layout takes longer than a keystroke may wait. */
const largeDiagram = 25
/** Lets a burst of changes pass before a worker starts. */
const pause = 120

function buildHere(reconciliation: Reconciliation, shape?: number): ErViewModel | undefined {
  try {
    return buildErViewModel(reconciliation, shape)
  } catch {
    // The diagram shows that it is empty.
  }
}

/** The latest laid-out diagram of a reconciliation: a large one is still the one before while its layout is under way. */
export function useErLayout(
  reconciliation: Reconciliation | undefined,
  /** The place that will show it. */
  place?: RefObject<HTMLElement | null>,
): ErViewModel | undefined {
  const [laidOut, setLaidOut] = useState<{ of?: Reconciliation; viewModel?: ErViewModel }>({})
  const generation = useRef(0)
  const size = reconciliation ? reconciliation.tables.length + reconciliation.orphanTables.length : 0
  const isLarge = size >= largeDiagram
  if (!isLarge && laidOut.of !== reconciliation) {
    setLaidOut({ of: reconciliation, viewModel: reconciliation && buildHere(reconciliation) })
  }

  useEffect(() => {
    if (!isLarge || !reconciliation) return
    const own = ++generation.current
    let worker: Worker | undefined
    let isOver = false
    const shapeNow = () => {
      const { clientWidth = 0, clientHeight = 0 } = place?.current ?? {}
      return clientWidth && clientHeight ? clientWidth / clientHeight : undefined
    }
    const finish = (viewModel = buildHere(reconciliation, shapeNow())) => {
      worker?.terminate()
      if (!isOver) setLaidOut({ of: reconciliation, viewModel })
    }
    const timer = setTimeout(() => {
      try {
        worker = new Worker(new URL('./er-graph-layout.worker.ts', import.meta.url), {
          type: 'module',
          name: 'er-graph-layout',
        })
        worker.onmessage = ({ data }: MessageEvent<ErLayoutResult>) => {
          if (data.generation === own) finish('viewModel' in data ? data.viewModel : undefined)
        }
        worker.onerror = () => finish()
        worker.postMessage({ generation: own, reconciliation, shape: shapeNow() } satisfies ErLayoutRequest)
      } catch {
        finish()
      }
    }, pause)
    return () => {
      isOver = true
      clearTimeout(timer)
      worker?.terminate()
    }
  }, [reconciliation, isLarge, place])

  return laidOut.viewModel
}
