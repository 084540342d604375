/*
 * Describes tools in full, with their parameters and effect, though every call of them ends in an
 * error that names what is not there yet.
 */
import type { JsonObject } from '../../../base/record'
import type { Tool } from '../tool'

/** A tool whose engine Korrindal does not have yet. It is listed, so that connections stay as they are later. */
const later = (
  name: string,
  description: string,
  missing: string,
  effect: Tool['effect'],
  parameters: Record<string, JsonObject> = {},
  required: string[] = [],
): Tool => ({
  name,
  description,
  parameters,
  required,
  effect,
  // It throws at once and returns no rejected promise, so a caller has to make the call itself
  // inside its try or async function.
  run() {
    throw new Error(`${missing} not part of this version of Korrindal yet.`)
  },
})

/**
 * It ends with its verb because the error goes on with "not part of this version".
 */
const publishing = 'Publishing documentation from code is'
const root = { type: 'string', description: "The project's folder." }

export const laterTools: Tool[] = [
  later(
    'publish_code_docs',
    "Scan source code and open its API documentation. Sharing it asks for the user's consent in the browser.",
    publishing,
    'acts',
    { root },
    ['root'],
  ),
  later('get_code_docs_status', 'Check how far a publication is, and get its link.', publishing, 'reads', {
    id: { type: 'string', description: 'The publication; the last one without it.' },
  }),
]
