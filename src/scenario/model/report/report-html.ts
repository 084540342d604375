import { onOfficialSite } from '../../../base/web-addresses'
import { executionsByStep } from '../cards/report-card'
import { maskReport } from '../run/mask-secrets'
import { isFailure, type ReportStep, type ReportSummary, type ScenarioReport } from '../run/scenario-report'
import { Html, html } from './html'
import { isReportLanguage } from './report-languages'
import { dot, durationText, statusText, stepBlock, stepId } from './report-steps'
import style from './report-style.css?raw'
import { fillText, type ReportTexts, reportTexts } from './report-texts'
import { muted, variableList } from './report-values'

const website = onOfficialSite('/')

/**
 * A report as a page that needs nothing beside it and holds no secrets. Fails when what it was given is no report.
 *
 * @param language one of those of reports; English for any other
 */
export function buildScenarioReportHtml(report: ScenarioReport, language?: string): string {
  const lang = isReportLanguage(language) ? language : 'en-US'
  const texts = reportTexts(lang)
  const { name, status, generatedAt, variables, ...masked } = maskReport(report)
  const title = name?.trim() || texts.untitledScenario
  const steps = [...executionsByStep(masked)].sort(([one], [other]) => one - other).map(([, each]) => each)
  const heading = (text: string) => html`<h2>${text}</h2>`
  const [before, after] = texts.generatedBy.split('{brand}')
  const brand = website ? html`<a href="${website}">Korrindal</a>` : html`Korrindal`
  return html`<!DOCTYPE html>
<html lang="${lang}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${title} — ${texts.reportTitle}</title>
<style>
${new Html(style)}</style>
</head>
<body>
<main>
<h1>${title}</h1>
<p><span class="badge" data-status="${status}">${statusText(status, texts)}</span></p>
${generatedAt !== undefined && html`<p class="muted">${texts.generatedAt}: <bdi>${generatedAt}</bdi></p>`}
${heading(texts.summary)}
${summaryCards(masked.summary, texts)}
${heading(texts.conclusion)}
<p class="conclusion" data-status="${status === 'passed' ? 'passed' : 'failed'}">${
    status === 'passed'
      ? texts.conclusionPassed
      : fillText(texts.conclusionFailed, {
          failed: masked.summary.failed + (masked.summary.refused ?? 0),
          errors: masked.summary.errors,
        })
  }</p>
${heading(texts.failures)}
${failureList(steps.flat(), texts)}
${heading(texts.steps)}
${steps.map((executions) => stepBlock(executions, texts))}
${variableList(heading(texts.finalVariables), variables)}
<footer>${before}${brand}${after}</footer>
</main>
</body>
</html>
`.text
}

function summaryCards(summary: ReportSummary, texts: ReportTexts): Html {
  const { total, passed, failed, errors, refused = 0, unchecked = 0, skipped } = summary
  const card = (label: string, number: Html) =>
    html`<div class="card">${number}<div class="lbl">${label}</div></div>`
  const plain = (value: string | number) => html`<div class="num">${value}</div>`
  return html`<div class="cards">
${card(texts.total, plain(total))}
${card(texts.passed, html`<div class="num" data-pass>${passed}</div>`)}
${card(texts.failed, html`<div class="num" data-fail>${failed + errors}</div>`)}
${refused > 0 && card(texts.refused, html`<div class="num" data-fail>${refused}</div>`)}
${card(texts.skipped, plain(skipped))}
${unchecked > 0 && card(texts.unchecked, plain(unchecked))}
${card(texts.passRate, plain(`${summary.passRate}%`))}
${card(texts.duration, plain(durationText(summary.durationMs, texts)))}
</div>`
}

function failureList(executions: readonly ReportStep[], texts: ReportTexts): Html {
  const failures = executions.filter(({ notRun, status }) => !notRun && isFailure(status))
  if (failures.length === 0) return muted(texts.noFailures)
  return html`<ul class="failures">${failures.map(
    (execution) => html`
<li>${dot(execution.status)}<a href="#${stepId(execution.index)}"><strong><bdi>${execution.name || execution.ref}</bdi></strong></a> — <bdi>${reasonOf(execution, texts)}</bdi></li>`,
  )}
</ul>`
}

function reasonOf({ error, assertions = [], status }: ReportStep, texts: ReportTexts): string {
  const reason = error || assertions.find((each) => !each.passed && each.error)?.error
  return reason || statusText(status, texts)
}
