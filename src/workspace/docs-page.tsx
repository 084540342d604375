import { useScanReviewBadge } from '../codescan/marks/scan-review-badge'
import DocsToolBody from '../reference/docs-tool/docs-tool-body'

export default function DocsPage() {
  return <DocsToolBody renderOperationStatus={useScanReviewBadge()} />
}
