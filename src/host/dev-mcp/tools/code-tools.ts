/*
 * Scans a project's source code by the reader and hands the result to an agent in pages, or opens
 * it as documentation in a browser. Both ways go through scan, which refuses what is no absolute
 * folder before the reader starts. The paged way keeps its last result between calls in a variable
 * of the module, while publishing scans anew each time and passes the document on to the
 * documentation of the context.
 */
import { stat } from 'node:fs/promises'
import { isAbsolute, resolve } from 'node:path'
import { frameworksByLanguage } from '../../../codescan/model/frameworks'
import type { ScanResult } from '../../../codescan/model/records'
import { largestFile } from '../../../source-code/project-files'
import { askReader } from '../../ask-reader'
import { cloudOrigin } from '../../cloud-origin'
import { openUnseen } from '../../system'
import { pageOf, textPage } from '../answer-size'
import { operationsOf } from '../operations'
import type { Tool } from '../tool'

/** The last one: an agent reads its document page by page. */
let kept: { root: string; result: ScanResult } | undefined

const rootParameter = {
  type: 'string',
  description: "The project's folder, as an absolute path. Nothing outside of it is read.",
}

export const codeTools: Tool[] = [
  {
    name: 'get_code_scan_capabilities',
    description: 'See which languages and frameworks a code scan knows, and its limits.',
    parameters: {},
    effect: 'reads',
    run: () => ({ frameworks: frameworksByLanguage, largestFile, output: 'OpenAPI 3.2' }),
  },
  {
    name: 'scan_code_to_openapi',
    description:
      'Make an OpenAPI 3.2 document from the source code of a project. Runs no code, writes no files, and sends nothing anywhere. Answers first what was found and what the code leaves open; then call it with "from" to read the document.',
    parameters: {
      root: rootParameter,
      from: {
        type: 'integer',
        minimum: 0,
        description: 'The line from which to read the document of the last scan; 0 is its beginning.',
      },
    },
    required: ['root'],
    effect: 'reads',
    async run({ root: given, from }, _, signal) {
      const root = String(given)
      // Without "from" it always scans again, so a new summary never tells of old code. With it,
      // the kept result serves if the root is the very same string: "/shop" and then "/shop/"
      // makes a second scan. The assignment waits for the scan, so one that fails leaves the
      // earlier result in place.
      if (from === undefined || kept?.root !== root) kept = { root, result: await scan(root, signal) }
      const { report, document, documentValid, project } = kept.result
      // The indent of one puts each member on a line of its own, which is what paging by lines
      // needs. The summary counts the lines of this same text, so documentLines is the bound for
      // "from".
      const text = JSON.stringify(document, null, 1)
      if (from !== undefined) return textPage(text, from)
      const { gaps, ...found } = report
      return {
        ...found,
        documentValid,
        documentLines: text.split('\n').length,
        gaps: pageOf(gaps, 0, { room: 12_000 }),
        unresolved: pageOf(
          project.unresolved.map(({ reason, message, origin }) => ({ reason, message, origin })),
          0,
          { room: 8000 },
        ),
      }
    },
  },
  {
    name: 'publish_code_docs',
    description:
      'Scan the source code of a project and open its API documentation in the user\'s browser, at the address that it answers. Only this machine sees it, until the user presses "Host on Cloud" there and agrees to it; get_code_docs_status then tells the link to share.',
    parameters: { root: rootParameter },
    required: ['root'],
    effect: 'acts',
    async run({ root: given }, { documentation }, signal) {
      // Resolving removes a closing slash and dot segments, so "/shop/" and "/shop" are shown as
      // one root.
      const root = resolve(String(given))
      const { document } = await scan(root, signal)
      const operations = operationsOf(document).length
      // This stands before show, so that a folder without an API opens no page.
      if (operations === 0) throw new Error('The code of this folder serves no API that a scan can find.')
      const { id, address } = await documentation.show({
        root,
        name: document.info!.title!,
        text: JSON.stringify(document),
      })
      await openUnseen(address)
      return { id, address, operations, publishing: publishing() }
    },
  },
  {
    name: 'get_code_docs_status',
    description:
      'See whether a browser has shown the documentation of publish_code_docs, and whether the user has published it; then get its link.',
    parameters: {
      id: { type: 'string', description: 'That publish_code_docs has told; the last one without it.' },
    },
    effect: 'reads',
    run: ({ id }, { documentation }) => documentation.publicationOf(id as string | undefined),
  },
]

/**
 * It is a function because the origin is asked for at each call, and the answer has to fit the
 * setting of that moment.
 */
const publishing = (): string =>
  cloudOrigin()
    ? `The user can publish it on ${cloudOrigin()}, with "Host on Cloud" on that page.`
    : 'No Cloud is set up: it can only be read on this machine.'

async function scan(root: string, signal: AbortSignal): Promise<ScanResult> {
  // The path is checked first, so a relative one is never looked up from the working directory. A
  // stat that fails, as for a missing folder, counts as no folder and gives the same message.
  const isFolder = isAbsolute(root) && (await stat(root).catch(() => undefined))?.isDirectory()
  if (!isFolder) throw new Error(`"${root}" is no folder. Give its absolute path.`)
  return askReader('scan', { root }, { signal })
}
