import type { LiveColumn } from '../../../datamodel/core/live/live-table'
import { sqlDialects } from '../../../datamodel/core/sql/dialects'

/** Adds what only the server's own CREATE TABLE says in a form that can be written again, in every version. */
export function withDefinitions(columns: LiveColumn[], createTable: string): LiveColumn[] {
  const lines = createTable.split('\n')
  const end = lines.findLastIndex((line) => line.startsWith(')'))
  const options = lines.slice(end).join('\n')
  const knowsForeignKeys = /^\) ENGINE=InnoDB\b/.test(options) && !/\bPARTITION BY\b/.test(options)
  const isVersioned = /\bWITH SYSTEM VERSIONING\b/.test(options)
  return columns.map((column) => {
    const name = sqlDialects.mysql.quoteIdent(column.name)
    const definition = lines.find((line) => line.startsWith(`  ${name} `))?.slice(name.length + 3)
    const isUnique = lines.some(
      (line) => /^ {2}(?:PRIMARY|UNIQUE) KEY /.test(line) && keyOf(line) === `(${name})`,
    )
    const attributes = definition && attributesOf(definition)
    return {
      ...column,
      isReferable: knowsForeignKeys && isUnique,
      ...(isVersioned && { isVersioned }),
      ...(attributes && { attributes }),
    }
  })
}

/** "(`id`)" of "  UNIQUE KEY `name` (`id`) USING BTREE,". */
const keyOf = (line: string): string | undefined => / (\(`.*\))(?: USING BTREE)?,?$/.exec(line)?.[1]

const parts =
  /^\w+(?:\((?:'(?:[^']|'')*'|[^')])*\))?(?: unsigned| zerofill| \/\*.*?\*\/| CHARACTER SET \w+| COLLATE \w+)*( GENERATED ALWAYS AS \(.*\) (?:VIRTUAL|STORED|PERSISTENT))?(?: NOT NULL| NULL)?(.*?),?$/

/** Without the type and what belongs to it, and without what the type's change decides. */
function attributesOf(definition: string): string {
  const [, generation = '', others = ''] = parts.exec(definition) ?? []
  return (generation + others)
    .replace(/ AUTO_INCREMENT\b| DEFAULT NULL\b/, '')
    .replace(/ CHECK \(json_valid\(.*\)\)$/, '')
    .trim()
}
