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
  run() {
    throw new Error(`${missing} not part of this version of Korrindal yet.`)
  },
})

const scans = 'Code scans are'
const publishing = 'Publishing documentation from code is'
const root = { type: 'string', description: "The project's folder." }

export const laterTools: Tool[] = [
  later(
    'scan_code_to_openapi',
    'Make an OpenAPI 3.2 document from the source code of a project. Runs no code and writes no files.',
    scans,
    'reads',
    {
      root,
      frameworks: { type: 'array', items: { type: 'string' }, description: 'Only these frameworks.' },
    },
    ['root'],
  ),
  later(
    'get_code_scan_capabilities',
    'See which frameworks a code scan knows, and its limits.',
    scans,
    'reads',
  ),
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
