/*
 * Renders a reconciliation as one Markdown text. Each helper returns a list of lines, and the
 * report spreads these lists in reading order and joins them once at the end. A helper with
 * nothing to show returns an empty list, so that its heading vanishes along with its body. The
 * figures, steps and messages are taken from the reconciliation as they are; only the diagram is
 * built on the way, by the Mermaid module.
 */
import { officialSiteDomain, onOfficialSite } from '../../../base/web-addresses'
import { sqlDialects } from '../sql/dialects'
import { mermaidErDiagram } from './mermaid-diagram'
import type { MigrationStep, ReconciledTable, Reconciliation } from './reconciliation'

/** The reconciliation for people to read. Each section ends with an empty line. */
export function markdownReport(reconciliation: Reconciliation): string {
  const { tables, orphanTables, migrationPlan, openQuestions, safeguards } = reconciliation
  // Filtering keeps the order of the tables, on which the section for new tables relies when it
  // speaks of dependency order.
  const withStatus = (status: ReconciledTable['status']) => tables.filter((table) => table.status === status)
  // Matched tables have nothing to act on, so they are listed by name in one line and get no
  // section each.
  const matched = withStatus('matched').map(({ table }) => `\`${table}\``)
  // The empty line at the end of each part matters in Markdown: it ends a table or list before the
  // next heading, and without it the "---" near the end would turn a line of text above it into a
  // heading.
  return [
    ...heading(reconciliation),
    ...section('Summary', summaryRows(reconciliation)),
    ...section('Entity-relationship overview', fence('mermaid', [mermaidErDiagram(reconciliation)])),
    ...tableSection(
      'New tables (missing from the database)',
      'Modeled tables with no live counterpart. Create them in dependency order.',
      withStatus('missing'),
    ),
    ...tableSection(
      'Drifting tables',
      'The table exists but columns or types differ. Proposed changes are additive only.',
      withStatus('drift'),
    ),
    ...section('Matched tables', matched.length > 0 ? [matched.join(', ')] : []),
    ...section(
      'Tables only in the database',
      orphanTables.length > 0
        ? [
            'These live tables have no counterpart in the API model. They are kept as-is; reverse-engineer a component schema if the API should expose them.',
            '',
            ...orphanTables.map(({ table, columns }) => `- \`${table}\` — ${columns.length} columns`),
          ]
        : [],
    ),
    ...(migrationPlan.length > 0
      ? [
          ...section('Migration plan', [
            'Execute steps in order; honor `blockedBy` and review any step marked for review.',
          ]),
          ...migrationPlan.flatMap(stepLines),
        ]
      : []),
    ...section(
      'Open questions',
      openQuestions.map(
        ({ severity, code, table, message }) =>
          `- **[${severity}] ${code}**${table ? ` (\`${table}\`)` : ''}: ${message}`,
      ),
    ),
    ...section(
      'Safeguards',
      safeguards.map((safeguard) => `- ${safeguard}`),
    ),
    ...(officialSiteDomain
      ? [
          '---',
          '',
          `Learn more: [Korrindal](${onOfficialSite('')}) · [Documentation](${onOfficialSite('/docs/getting-started/introduction')})`,
        ]
      : []),
  ].join('\n')
}

/** Nothing for an empty body. */
const section = (title: string, body: string[]): string[] =>
  body.length > 0 ? [`## ${title}`, '', ...body, ''] : []

/**
 * An entry of the body may itself span several lines, as the diagram does; the final join makes no
 * difference between the two.
 */
const fence = (language: string, body: string[]): string[] => [`\`\`\`${language}`, ...body, '```']

/**
 * No statements give no lines at all, where a bare fence would show up as an empty box. Callers
 * can therefore test the length of the result.
 */
const sqlBlock = (statements: string[]): string[] => (statements.length > 0 ? fence('sql', statements) : [])

function heading({ source, generatedAt, dialect, schemaVersion }: Reconciliation): string[] {
  // Only the table's own members count, so a dialect called "constructor" would not pick up
  // something inherited. A dialect that isn't listed is shown by its id.
  const label = Object.hasOwn(sqlDialects, dialect) ? sqlDialects[dialect].label : dialect
  return [
    `# Data Model Reconciliation — ${source.spec.title ?? 'Untitled API'}`,
    '',
    `_Generated ${generatedAt} · Dialect: ${label} · Artifact schema v${schemaVersion}_`,
    '',
    '> Facts are computed deterministically by `@korrindal/datamodel`. The companion `reconciliation.json` is the machine-readable source of truth. Review SQL before executing; Korrindal never runs DDL/DML.',
    '',
  ]
}

function summaryRows({ summary }: Reconciliation): string[] {
  const { relationships, enforcedRelationships, unenforcedRelationships } = summary
  // An array of pairs fixes the order of the rows. Relationships take one row for three figures,
  // such as "12 (9 enforced, 3 unenforced)".
  const rows: [string, string | number][] = [
    ['Modeled tables', summary.modeledTables],
    ['Live tables', summary.liveTables],
    [
      'Relationships',
      `${relationships} (${enforcedRelationships} enforced, ${unenforcedRelationships} unenforced)`,
    ],
    ['New tables (missing)', summary.missing],
    ['Drifting tables', summary.drift],
    ['Matched tables', summary.matched],
    ['Tables only in database', summary.extra],
    ['Actionable differences', summary.actionableItems],
    ['Warnings', summary.warningItems],
  ]
  // The colon in the second column's rule aligns the counts to the right. These lines have to
  // follow each other directly, as an empty one would end the table.
  return [
    '| Metric | Count |',
    '| --- | ---: |',
    ...rows.map(([metric, count]) => `| ${metric} | ${count} |`),
  ]
}

/**
 * The lead goes through section, which closes it with an empty line, and the tables follow as
 * subsections. Without tables the heading and the lead are left out too.
 */
const tableSection = (title: string, lead: string, tables: ReconciledTable[]): string[] =>
  tables.length > 0 ? [...section(title, [lead]), ...tables.flatMap(tableLines)] : []

function tableLines(table: ReconciledTable): string[] {
  const { createStatements, alterStatements } = table.proposedSql
  // Joining an empty list gives an empty string, not undefined, so the fallback text below has to
  // be chosen with || and would never appear with ??.
  const operations = table.impactedOperations.map((operation) => `\`${operation}\``).join(', ')
  // The differences continue the same bullet list, so no empty line may come before them. Each SQL
  // block does get one, to set it apart from the list. Creating and altering statements stay in
  // separate blocks, and either may be absent.
  return [
    `### \`${table.table}\`${table.logicalName && ` — ${table.logicalName}`}`,
    '',
    `- **Status:** ${table.status} · **confidence:** ${table.confidence}`,
    `- **Model source:** ${table.source}`,
    `- **Impacted operations:** ${operations || '_No linked API operations._'}`,
    ...(table.diffs.length > 0 ? ['- **Differences:**'] : []),
    ...table.diffs.map(({ severity, message }) => `- **[${severity}]** ${message}`),
    ...[createStatements, alterStatements].flatMap((statements) =>
      statements.length > 0 ? ['', ...sqlBlock(statements)] : [],
    ),
    '',
  ]
}

function stepLines({ order, kind, target, requiresReview, description, blockedBy, sql }: MigrationStep) {
  // Built before the lines, because the empty line after the block is wanted only if there is a
  // block. A step without SQL would otherwise end with two.
  const block = sqlBlock(sql)
  // The steps that have to come first are appended to the description, as in "Add the table ·
  // blocked by step(s) 1, 2". Their numbers are those in the step headings.
  return [
    `### Step ${order} — ${kind} · \`${target}\`${requiresReview ? ' · **review required**' : ''}`,
    '',
    description + (blockedBy.length > 0 ? ` · blocked by step(s) ${blockedBy.join(', ')}` : ''),
    '',
    ...(block.length > 0 ? [...block, ''] : []),
  ]
}
