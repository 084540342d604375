import { buildDocument } from '../../codescan/model/build-document'
import type { ScanResult } from '../../codescan/model/records'
import { gapReviewsOf, reportOf, sidecarOf } from '../../codescan/model/scan-result'
import { validateOpenApiDocument } from '../../openapi/validate/validate-document'
import type { ReportScan } from './findings'
import { scanProject } from './scan-project'

/** A project's code as a document, with all that its reader wants to know of it. */
export async function scan(
  { root, reviewRoutes }: { root: string; reviewRoutes?: string[] },
  report: ReportScan,
): Promise<ScanResult> {
  const { project, sourceOf, ...found } = await scanProject(root, report)
  const document = buildDocument(project)
  const { valid } = await validateOpenApiDocument(document)
  return {
    project,
    report: reportOf(project, found),
    sidecar: sidecarOf(project, document),
    document,
    documentValid: valid,
    gapReviews: gapReviewsOf(project, sourceOf, reviewRoutes),
  }
}
