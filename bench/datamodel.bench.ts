import { extractEntities } from '../src/datamodel/core/entities/extract-entities'
import { reconcileDataModel } from '../src/datamodel/core/reconciliation/reconcile'
import { buildErViewModel } from '../src/datamodel/diagram/er-view-model'
import { type Figure, median } from './frame'
import { largeDocument } from './large-document'

/** From a document of 13 MB to the diagram of its tables. */
export async function run(): Promise<Figure[]> {
  const text = largeDocument()
  const baseline = await median(() => JSON.parse(text))
  const figure = async (name: string, work: () => unknown): Promise<Figure> => {
    const ms = await median(work)
    return { name, ms, ratio: ms / baseline }
  }
  const doc = JSON.parse(text)
  const entities = extractEntities(doc)
  const reconciliation = reconcileDataModel({ doc, entities })
  return [
    { name: 'JSON.parse of the 13 MB document', ms: baseline },
    await figure('its tables', () => extractEntities(doc)),
    await figure('their steps and relationships', () => reconcileDataModel({ doc, entities })),
    await figure('their layout (in a worker)', () => buildErViewModel(reconciliation)),
  ]
}
