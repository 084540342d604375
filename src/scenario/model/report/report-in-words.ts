import type { ScenarioReport } from '../run/scenario-report'

/** A report whose reasons, which come in English, are said in other words. */
export function reportInWords(report: ScenarioReport, say: (text: string) => string): ScenarioReport {
  const sayIfThere = (text?: string) => text && say(text)
  const steps = report.steps.map(({ error, notRunReason, assertions, ...step }) => ({
    ...step,
    ...(error && { error: say(error) }),
    ...(notRunReason && { notRunReason: say(notRunReason) }),
    ...(assertions && {
      assertions: assertions.map((each) => ({
        ...each,
        name: say(each.name),
        error: sayIfThere(each.error),
        unchecked: sayIfThere(each.unchecked),
      })),
    }),
  }))
  return { ...report, steps }
}
