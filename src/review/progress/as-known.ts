import type { ReviewFinding } from '../model/findings'

/** How far the line of a finding that has changed may be from where it is found again. */
const nearby = 5

/**
 * A model that is asked again may find what is known already, in other words. Such a finding keeps its id, and with it
 * what the user has decided.
 *
 * @returns the new findings, and the known ones that are not among them
 */
export function asKnown(
  findings: readonly ReviewFinding[],
  known: readonly ReviewFinding[],
): { findings: ReviewFinding[]; others: ReviewFinding[] } {
  const others = new Set(known)
  const take = (
    finding: ReviewFinding,
    isSame: (one: ReviewFinding) => boolean,
  ): ReviewFinding | undefined => {
    const isAtPlace = ({ side, line, hasChanged }: ReviewFinding) =>
      side === finding.side && Math.abs(line - finding.line) <= (hasChanged ? nearby : 0)
    const found = [...others].find((one) => isAtPlace(one) && isSame(one))
    if (found) others.delete(found)
    return found && { ...finding, id: found.id }
  }
  // The same words first: several findings may stand at one line.
  const named = findings.map((finding) => take(finding, ({ title }) => title === finding.title) ?? finding)
  return {
    findings: named.map((finding, index) => {
      const isTaken = finding !== findings[index]
      return isTaken ? finding : (take(finding, ({ category }) => category === finding.category) ?? finding)
    }),
    others: [...others],
  }
}
