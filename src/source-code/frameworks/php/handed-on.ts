import type { Contract } from '../../program/contract'

// Packages may read a request that they are handed: `$gateway->process($request)`.

/** @param request what the handlers of the framework get */
export const watchRequest = ({ handed }: Contract, request: string): void => void handed.add(request)

/** What is read there can't be told. */
export function noteHandedOn(contract: Contract): void {
  if (!contract.isShown) return
  if (/^(?:POST|PUT|PATCH)$/.test(contract.method)) contract.isBodyElsewhere = true
  else contract.query.isPassedOn = true
}
