import { recordOf } from '../../../base/record'
import { formatOperationRef } from '../../../openapi/operation-ref'
import type { PatchOp } from '../cards'
import { touchedEndpoints } from '../reply/endpoint-plan'

/** What a proposal writes, each place once: "GET /pets", "Pet", "info title". What a model says of it may be less. */
export const changedPlaces = (ops: readonly PatchOp[]): string[] => [...new Set(ops.flatMap(placesOf))]

/** What it takes away. */
export const removedPlaces = (ops: readonly PatchOp[]): string[] =>
  ops.flatMap(({ op, path }) => (op === 'remove' ? path.slice(1).join(' ') || path : []))

function placesOf(change: PatchOp): string[] {
  const { op, path, value } = change
  if (op === 'remove') return []
  const endpoints = touchedEndpoints(change)
  if (endpoints.length > 0) return endpoints.map(({ method, path }) => formatOperationRef(method, path))
  const [section, kind, name] = path
  if (section !== 'components') return [path.join(' ')]
  if (name) return [name]
  return (kind ? [value] : Object.values(recordOf(value))).flatMap((all) => Object.keys(recordOf(all)))
}
