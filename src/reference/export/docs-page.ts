/*
 * Assembles the exported page as one string: the stylesheet is inlined from its raw text, `body`
 * goes in as it comes, and the title and the labels used in the markup pass through `escapeHtml`.
 */
import { escapeHtml } from '../../base/escape-html'
import { onOfficialSite, selfHostPageUrl } from '../../base/web-addresses'
import { isRtlLocale } from '../../locales/supported-locales'
import type { DocsExportLabels } from '../model/markdown/document-markdown'
import style from './docs-page.css?raw'

const website = onOfficialSite('/')

/**
 * JSON quoting makes a double-quoted CSS string, so a quote in a name does not end it: `tip` named
 * `Tip` gives `content: "Tip"`.
 */
const calloutStyle = ({ callouts }: DocsExportLabels) =>
  Object.entries(callouts)
    .map(([kind, name]) => `blockquote[data-tip="${kind}"]::before { content: ${JSON.stringify(name)}; }\n`)
    .join('')

/** A page that needs nothing beside it. `body` is HTML that was cleaned. */
export function renderDocsHtmlPage(body: string, title: string, labels: DocsExportLabels): string {
  // Goes in after the label is escaped, so its tags survive, and through a function, so a `$`
  // would stay literal.
  const brand = website ? `<a href="${website}">Korrindal</a>` : 'Korrindal'
  const selfHost = selfHostPageUrl
    ? `\n<p><a href="${selfHostPageUrl}" title="${escapeHtml(labels.selfHostTitle)}">${escapeHtml(labels.selfHostLabel)}</a></p>`
    : ''
  const language = labels.language || 'en'
  return `<!DOCTYPE html>
<html lang="${escapeHtml(language)}" dir="${isRtlLocale(language) ? 'rtl' : 'ltr'}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${escapeHtml(title)}</title>
<style>
${style}${calloutStyle(labels)}</style>
</head>
<body>
<a class="to-contents" href="#contents">${escapeHtml(labels.tableOfContents)}</a>
<main>
${body}
</main>
<footer>
<p>${escapeHtml(labels.generatedBy).replace('{brand}', () => brand)}</p>${selfHost}
</footer>
</body>
</html>
`
}
