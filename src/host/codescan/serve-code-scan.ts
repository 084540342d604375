import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { AiTransport } from '../../ai/model/transport'
import { isRecord, recordOf } from '../../base/record'
import { applyResolution } from '../../codescan/model/apply-resolution'
import { buildDocument } from '../../codescan/model/build-document'
import { mergeScan } from '../../codescan/model/merge-scan'
import type { GapReview, ReviewStep, ScanOperation, ScanPhase } from '../../codescan/model/records'
import type { OpenApiDocument } from '../../openapi/document'
import { isSameOperation } from '../../openapi/operation-ref'
import { validateOpenApiDocument } from '../../openapi/validate/validate-document'
import type { SourceTasks } from '../../source-code/tasks'
import { answering } from '../answering'
import { askReader, type ReaderOptions } from '../ask-reader'
import type { Caller, Host } from '../host'
import { ChosenFolders } from './chosen-folders'
import type { Asking } from './conversation'
import { KnownPrograms } from './known-programs'
import { proposeGap } from './propose-gap'
import { readSidecar, writeSidecar } from './sidecar-file'

/** Makes documents of the source code of projects, and keeps them in step with it. */
export function serveCodeScan(host: Host, model: AiTransport, reader: ReaderOptions = {}): void {
  const folders = new ChosenFolders(host)
  const programs = new KnownPrograms()
  const running = new Map<Caller, Set<AbortController>>()

  /** Work that its window can stop, and that ends with it. */
  async function stoppable<Result>(
    caller: Caller,
    work: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const stop = new AbortController()
    const own = running.get(caller) ?? new Set()
    running.set(caller, own.add(stop))
    try {
      return await work(AbortSignal.any([stop.signal, caller.gone]))
    } finally {
      own.delete(stop)
      if (own.size === 0) running.delete(caller)
    }
  }

  host.handle('code-scan:select-folder', (_, caller) =>
    answering(async () => {
      const chosen = await host.ask(caller, {
        kind: 'open-folder',
        title: 'hostQuestions.chooseCodeFolder',
      })
      const root = chosen?.[0]
      if (!root) return { canceled: true }
      await folders.remember(root)
      return { root, previousSidecar: await readSidecar(root) }
    }, 'The folder could not be opened.'),
  )

  host.handle('code-scan:select-service', ({ root, folder }, caller) =>
    answering(async () => {
      const own = join(root, folder)
      await folders.permit(own, caller)
      return { root: own, previousSidecar: await readSidecar(own) }
    }),
  )

  host.handle('code-scan:find-folder', ({ folders: named }) =>
    answering(async () => {
      const found = await Promise.all(named.map(isFolder))
      return { root: named[found.indexOf(true)] }
    }),
  )

  host.handle('code-scan:run', ({ root, reviewRoutes, review }, caller) =>
    stoppable(caller, (signal) =>
      answering(async () => {
        const own = await folders.permit(root, caller)
        const result = await askReader(
          'scan',
          { root: own, ...(review && reviewRoutes && { reviewRoutes }) },
          {
            ...reader,
            signal,
            onProgress: ({ phase, detail }) =>
              caller.send('code-scan:progress', { phase: phase as ScanPhase, ...(detail && { detail }) }),
          },
        )
        // One operation is read again when somebody looks into it: what holds for all was found out shortly before.
        if (!reviewRoutes || !programs.has(own)) programs.scanned(own, result)
        const reviews = result.gapReviews?.map((one) => ({ ...one, request: { ...one.request, root: own } }))
        return { ...result, gapReviews: reviews }
      }),
    ),
  )

  host.handle('code-scan:cancel', (_, caller) => {
    for (const stop of running.get(caller) ?? []) stop.abort()
    return { success: true }
  })

  host.handle('code-scan:propose-gap', ({ review, ai }, caller) =>
    stoppable(caller, (signal) => {
      const { root, contract } = review.request
      const near = String(recordOf(recordOf(contract).origin).file)
      const read = async <T extends 'named' | 'overview'>(
        task: T,
        ask: Omit<SourceTasks[T]['ask'], 'root'>,
      ) => {
        const own = await folders.permit(String(root), caller)
        return askReader(task, { root: own, ...ask } as SourceTasks[T]['ask'], { ...reader, signal })
      }
      const asking: Asking = {
        ...{ ai, signal, transport: model },
        codeOf: (names) => read('named', { names, near }),
        onStep: (doing, names) => {
          const step: ReviewStep = { review: review.id, doing, ...(names && { names }) }
          caller.send('code-scan:progress', { phase: 'ai-gap-request', detail: JSON.stringify(step) })
        },
      }
      return proposeGap(
        review,
        asking,
        async () =>
          root
            ? programs.notesOn(root, near, asking, (handlers) => read('overview', { handlers }))
            : undefined,
        (said) => void programs.correct(String(root), said),
      )
    }),
  )

  host.handle('code-scan:apply-gap', ({ operations, review, decision }) =>
    answering(() => {
      const operation = operationFor(operations, review)
      if (decision.action === 'reject') return { operation, applied: true }
      const { schemas, securitySchemes } = review.request ?? {}
      // Other operations may have got new ones by now.
      const known = Object.assign({}, securitySchemes, ...operations.map((one) => one.securitySchemes))
      const applied = applyResolution(operation, decision.resolution, schemas, known)
      return { operation: applied ?? operation, applied: applied !== undefined }
    }),
  )

  host.handle('code-scan:finalize-review', ({ project }) => answering(() => checked(buildDocument(project))))
  host.handle('code-scan:validate-document', ({ document }) => answering(() => checked(document)))

  host.handle('code-scan:write-sidecar', ({ root, sidecar }, caller) =>
    answering(async () => {
      await writeSidecar(await folders.permit(root, caller), sidecar)
    }),
  )

  host.handle('code-scan:merge', ({ current, scanned, previousSidecar }) =>
    answering(() => {
      const base = isRecord(previousSidecar.document) ? (previousSidecar.document as OpenApiDocument) : {}
      return mergeScan(current, scanned, base)
    }),
  )

  /** A document of thousands of operations is checked beside the host, which has others to answer. */
  async function checked(
    document: OpenApiDocument,
  ): Promise<{ document: OpenApiDocument; documentValid: boolean }> {
    const isLarge = Object.keys(document.paths ?? {}).length > 300
    const documentValid = isLarge
      ? await askReader('validate', { document }, reader)
      : (await validateOpenApiDocument(document)).valid
    return { document, documentValid }
  }
}

const isFolder = (path: string): Promise<boolean> =>
  stat(path).then(
    (about) => about.isDirectory(),
    () => false,
  )

function operationFor(operations: readonly ScanOperation[], review: GapReview): ScanOperation {
  const found = operations.find((operation) => isSameOperation(operation, review))
  if (!found) throw new Error(`The scan has no operation ${review.method.toUpperCase()} ${review.path}.`)
  return found
}
