/*
 * Feeds a CREATE TABLE as text to withDefinitions and checks which attributes each column gets and
 * which columns a foreign key may refer to. The text is full of traps: brackets, commas, doubled
 * quotes and NOT NULL inside literals.
 */
import { expect, test } from 'vitest'
import { withDefinitions } from './mysql-definition'

// As MySQL 8 writes it; what MariaDB writes is read from a real server elsewhere.
const definition = `CREATE TABLE \`people\` (
  \`id\` int unsigned NOT NULL AUTO_INCREMENT,
  \`mood\` enum('a) b','it''s') CHARACTER SET latin1 COLLATE latin1_bin NOT NULL DEFAULT 'it''s' COMMENT 'NOT NULL, (really)',
  \`full\` varchar(50) COLLATE utf8mb4_bin GENERATED ALWAYS AS (concat(\`a\`,_utf8mb4') ')) STORED NOT NULL,
  \`changed\` datetime(6) DEFAULT CURRENT_TIMESTAMP(6) ON UPDATE CURRENT_TIMESTAMP(6),
  \`note\` text,
  PRIMARY KEY (\`id\`),
  UNIQUE KEY \`both\` (\`mood\`,\`full\`),
  UNIQUE KEY \`start\` (\`note\`(10)),
  UNIQUE KEY \`full\` (\`full\`)
) ENGINE=InnoDB AUTO_INCREMENT=5 DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_0900_ai_ci`

const names = ['id', 'mood', 'full', 'changed', 'note']
const complete = (text: string) =>
  withDefinitions(
    names.map((name) => ({ name, isPrimaryKey: name === 'id' })),
    text,
  )

test('a definition tells what a change has to repeat, and where foreign keys may point', () => {
  // NOT NULL and AUTO_INCREMENT are left out, so id has nothing to repeat, and note has nothing
  // but its type.
  expect(complete(definition).map(({ attributes }) => attributes)).toEqual([
    undefined,
    "DEFAULT 'it''s' COMMENT 'NOT NULL, (really)'",
    "GENERATED ALWAYS AS (concat(`a`,_utf8mb4') ')) STORED",
    'DEFAULT CURRENT_TIMESTAMP(6) ON UPDATE CURRENT_TIMESTAMP(6)',
    undefined,
  ])
  const targets = (text: string) =>
    complete(text).flatMap(({ name, isReferable }) => (isReferable ? name : []))
  // mood is unique only together with full, and note only in its first 10 characters, so neither
  // can be a target.
  expect(targets(definition)).toEqual(['id', 'full'])
  // MyISAM keeps no foreign keys, and InnoDB allows none on partitioned tables.
  expect(targets(definition.replace('InnoDB', 'MyISAM'))).toEqual([])
  expect(targets(`${definition}\n/*!50100 PARTITION BY HASH (\`id\`) */`)).toEqual([])
})
