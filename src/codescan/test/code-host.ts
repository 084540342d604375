/*
 * Plays the host of a code scan for tests: `codeHost` puts an API on `window` that answers from
 * operations held in memory. Documents, reports, merges and resolutions come from the real model
 * functions, so only reading, storing and validating are pretended. The returned state is shared
 * with the answers, and a test steers the next calls by changing it.
 */
import type { codeScanApi } from '../../bridge/services/code-scan'
import type { Schema } from '../../openapi/document'
import { applyResolution } from '../model/apply-resolution'
import { buildDocument } from '../model/build-document'
import { mergeScan } from '../model/merge-scan'
import type { GapResolution, ScannedService, ScanOperation, ScanProject, ScanSidecar } from '../model/records'
import { gapReviewsOf, reportOf, sidecarOf } from '../model/scan-result'

type Api = ReturnType<typeof codeScanApi>

/** What a route of the code says: its answer, or nothing yet. */
export const route = (path: string, schema?: Schema, method = 'GET'): ScanOperation => ({
  method,
  path,
  parameters: [],
  responses: schema
    ? [{ statusCode: '200', description: 'OK', content: [{ mediaType: 'application/json', schema }] }]
    : [],
  gaps: schema ? [] : ['response-unknown'],
  confidence: schema ? 'high' : 'low',
})

/** The host's part of a scan without a disk: it finds in a folder what stands here under its name. */
export function codeHost(folders: Record<string, ScanOperation[]>, services: ScannedService[] = []) {
  // Written by `writeSidecar` and read when a folder is selected, so a second scan of a folder
  // meets the result of the first.
  const snapshots: Record<string, ScanSidecar> = {}
  // `chosen`, `answer` and `failing` are read at each call and may be changed at any time.
  // `folders` and `snapshots` have to be changed in place, since the answers hold the objects
  // themselves. At least one folder is needed for `chosen`.
  const state = {
    folders,
    snapshots,
    /** What its user chooses next. */
    chosen: Object.keys(folders)[0]!,
    /** What a model says of an operation. */
    answer: (_path: string): GapResolution => ({ confidence: 'high', outcome: 'insufficient' }),
    /** Calls that fail once. */
    failing: new Set<keyof Api>(),
  }
  // Calls any document valid without looking at it.
  const checked = (document: object) => ({ document, documentValid: true })
  // The root must be a key of `folders`. `wanted` goes on to `gapReviewsOf` and is left out by a
  // plain run.
  const found = (root: string, wanted?: readonly string[]) => {
    const project: ScanProject = { operations: folders[root]!, components: [], unresolved: [] }
    const document = buildDocument(project)
    // Services are reported for the first folder alone: a folder of one service has none of its
    // own.
    const all = services.length > 0 && root === Object.keys(folders)[0] ? { services } : {}
    return {
      project,
      report: reportOf(project, { filesScanned: 1, frameworks: [], ...all }),
      sidecar: sidecarOf(project, document),
      ...checked(document),
      gapReviews: gapReviewsOf(project, (reference) => `handle('${reference}')`, wanted),
    }
  }
  const previousSidecar = (root: string) => ({ root, previousSidecar: snapshots[root] ?? null })
  const answers = {
    selectFolder: () => previousSidecar(state.chosen),
    // `api` in `/shop` becomes `/shop/api`, which needs its own entry in `folders` to be scanned.
    // An empty name selects the whole folder again.
    selectService: (root: string, folder: string) => previousSidecar(folder ? `${root}/${folder}` : root),
    // A folder without operations counts as found, because an empty array is truthy.
    findFolder: (named: string[]) => ({ root: named.find((each) => folders[each]) }),
    run: (root: string) => found(root),
    runReview: (root: string, _ai: unknown, _frameworks: unknown, wanted?: string[]) => found(root, wanted),
    proposeGap: ({ path }: ScanOperation) => ({ resolution: state.answer(path) }),
    applyGap: (
      [operation]: ScanOperation[],
      _review: unknown,
      { resolution }: { resolution: GapResolution },
    ) => {
      // When the resolution can't be applied the result is undefined, and the operation goes back
      // as it came.
      const applied = applyResolution(operation!, resolution)
      return { operation: applied ?? operation, applied: applied !== undefined }
    },
    finalizeReview: (project: ScanProject) => checked(buildDocument(project)),
    validateDocument: checked,
    merge: (current: object, scanned: object, before: { document?: object }) =>
      mergeScan(current as never, scanned as never, (before.document ?? {}) as never),
    // Returns nothing; spreading undefined adds nothing, so the reply is just a success.
    writeSidecar: (root: string, sidecar: ScanSidecar) => {
      snapshots[root] = sidecar
    },
    cancel: () => {},
  }
  // `delete` tells whether the name was in the set and takes it out in the same step: the first
  // call fails without running its answer, the next one succeeds. Being async, the wrapper turns
  // an error thrown by an answer into a rejected promise.
  const api = Object.fromEntries(
    Object.entries(answers).map(([name, answer]) => [
      name,
      async (...asked: never[]) =>
        state.failing.delete(name as keyof Api)
          ? { success: false, error: `No ${name} now.` }
          : { success: true, ...(answer as (...asked: never[]) => object | undefined)(...asked) },
    ]),
  )
  // No progress is ever reported, and the function for unsubscribing has nothing to do.
  window.codeScanApi = { ...api, onProgress: () => () => {} } as unknown as Api
  return state
}
