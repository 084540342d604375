import { i18n } from '../../locales/i18n'
import { publicSource } from '../../openapi/secrets/public-source'
import type { ReviewFinding } from '../model/findings'
import { hunkAt, sideOf } from '../model/lines'
import { openLinesOf } from '../model/open-source'
import type { Hunk, ProjectSnapshot, ReviewWorkspace, Side } from '../model/records'
import { excerptKey, type RelatedExcerpt, relatedCodeForHunk } from '../model/related-code'
import { changeOf } from '../model/review-context'

/** Lines of a long change on either side of a finding. A new file is one change: whole, it would come with each of its findings. */
const around = 40

/**
 * One text with all that a coding agent needs to judge the findings, and to notice when the code has moved on.
 *
 * @param fix the agent may also repair what it confirms
 */
export function buildAgentTaskPacket(
  snapshot: ProjectSnapshot,
  workspace: ReviewWorkspace,
  findings: readonly ReviewFinding[],
  fix: boolean,
): string {
  const { baseline, revision, source } = workspace
  const related = new Map<string, RelatedExcerpt>()
  const issues = findings.map((found) => {
    const finding = { ...found, revision }
    const change = changeOf(workspace, finding.path)
    if (!change) return { ...finding, anchor: [], before: [], after: [] }
    const hunk = hunkAt(change, finding.side, finding.line)
    for (const excerpt of relatedCodeForHunk(snapshot, workspace, change, hunk)) {
      related.set(excerptKey(excerpt), { ...excerpt, content: publicSource(excerpt.content, excerpt.path) })
    }
    const { before, after } = openLinesOf(change)
    return {
      ...finding,
      anchor: linesOf(finding.side === 'old' ? before : after, finding.line - 3, finding.line + 3),
      before: changeNear(finding, hunk, 'old', before),
      after: changeNear(finding, hunk, 'new', after),
    }
  })
  const context = [...related.values()]
  const paths = new Set([...issues, ...context].map(({ path }) => path))
  const packet = {
    schema: 'korrindal.review-task.v1',
    baseline,
    revision,
    source,
    files: snapshot.files.flatMap(({ path, hash }) => (paths.has(path) ? [{ path, sha256: hash }] : [])),
    issues,
    context,
    reportSchema: { revision, results: [exampleResult] },
  }
  const text = (name: string) => i18n.t(`qualityReview.${name}`)
  return `# ${text('packet')}

${text(fix ? 'fixInstructions' : 'assessInstructions')}

${text('packetRules')}

\`\`\`json
${JSON.stringify(packet, null, 2)}
\`\`\`
`
}

const exampleResult = {
  id: 'finding id',
  assessment: 'confirmed | false_positive | uncertain',
  reason: '',
  changedFiles: [],
  tests: [{ command: '', exitCode: null, output: '' }],
}

/** What one version has of a change, and two lines beside it; on the other side, what stands as far from its beginning. */
function changeNear(finding: ReviewFinding, hunk: Hunk, side: Side, lines: readonly string[]): string[] {
  const { start, count } = sideOf(hunk, side)
  const line = start + Math.min(count, finding.line - sideOf(hunk, finding.side).start)
  return linesOf(lines, Math.max(start - 2, line - around), Math.min(start + count + 2, line + around))
}

/** Lines from one number to another, as far as the text has them. */
const linesOf = (lines: readonly string[], from: number, to: number): string[] =>
  lines.slice(Math.max(0, from - 1), to)

export const packetFileName = ({ revision }: Pick<ReviewWorkspace, 'revision'>): string =>
  `korrindal-review-${revision.slice(0, 8)}.md`
