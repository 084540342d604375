/*
 * Sends the text of an OpenAPI document to the host for validation or conversion. Both answers are
 * typed `Opaque`, so callers learn nothing of their shape here.
 */
import type { Answer, Opaque } from '../answers'
import { field, operationsOver } from '../invoker'
import type { Line } from '../line'

export interface ConfeditRequests {
  'confedit:validate': (ask: { specContent: string; filePath: string }) => Answer<Opaque>
  'confedit:convert': (ask: { specContent: string }) => Answer<Opaque>
}

export function confeditApi(line: Line) {
  const { invoker } = operationsOver<ConfeditRequests>(line)
  // Both arguments of `validateOpenAPISpec` are strings: swapped ones would compile, so the
  // content must come first.
  return {
    validateOpenAPISpec: invoker('confedit:validate', (specContent: string, filePath: string) => ({
      specContent,
      filePath,
    })),
    convertOpenAPISpec: invoker('confedit:convert', field('specContent')<string>),
  }
}
