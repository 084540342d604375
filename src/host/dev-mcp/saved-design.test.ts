/*
 * Follows one document through the agents' tools while designs are saved around it, and checks
 * which tables the tools compare with. The steps build on each other: first nothing is saved, then
 * a design of another document, then two of this one, and at last an index that can't be parsed.
 * Each expectation holds only for the records and the index written up to there.
 */
import { symlinkSync, writeFileSync } from 'node:fs'
import { afterAll, expect, test } from 'vitest'
import { fingerprint } from '../../base/fingerprint'
import { RequestEngine } from '../protocol/request-engine'
import { RecordFiles } from '../records/record-files'
import { hostForTests } from '../test/host-for-tests'
import { indexPathIn, writeIndex } from '../workspace-index'
import { agentTools, written } from './test/agent-tools'

const engine = new RequestEngine()
afterAll(() => engine.end())

const id = {
  name: 'id',
  type: 'integer',
  format: 'int64',
  description: '',
  primaryKey: true,
  nullable: false,
}
const designed = (name: string) => ({
  version: 1,
  summary: 'A shop',
  assumptions: [],
  tables: [{ name, description: '', columns: [id], indexes: [] }],
})

test("coding agents get the tables that the user has designed for their document, and no other's", async () => {
  const path = written({
    openapi: '3.1.0',
    info: { title: 'Shop', version: '1' },
    paths: {},
    components: { schemas: { Order: { type: 'object', properties: { id: { type: 'integer' } } } } },
  })
  const host = hostForTests()
  // Agents may work where a link leads to it.
  symlinkSync(path, `${path}.link`)
  const call = await agentTools(engine, `${path}.link`, '', host)
  // Flattens the answer to model, dialect and table names, so that one comparison covers where the
  // tables came from and what they are.
  const compared = async (args = {}) => {
    const { model, dialect, tables } = JSON.parse(await call('datamodel_reconcile', args))
    return [model, dialect, ...tables.map(({ table }: { table: string }) => table)]
  }
  const derived = ['Derived from the schemas of the document.', 'mysql', 'orders']
  expect(await compared()).toEqual(derived)

  const records = new RecordFiles(host.folder)
  const save = (document: string, dialect: string, table: string, updatedAt: string, text = '') => {
    const value = { plan: designed(table), updatedAt, sourceFingerprint: fingerprint(text) }
    return records.write([{ key: `${document}/design/${dialect}`, revision: 'page.1', value }])
  }
  // The latest date of all the designs here, so a choice by date alone, without regard to the
  // document, would return "cars".
  await save('other', 'oracle', 'cars', '2026-12-03')
  const other = { id: 'other', path: written({}) }
  // The index ties a path to the id under which designs are kept. It holds the real path while the
  // tools were given the link, so a match needs the link resolved.
  await writeIndex(indexPathIn(host.folder), { documents: [other, { id: 'shop', path }], activeId: null })
  expect(await compared()).toEqual(derived)

  await save('shop', 'oracle', 'sales', '2026-12-02')
  await save('shop', 'sqlserver', 'old_sales', '2026-12-01')
  const changed = 'The design that the user has saved. The document has changed since.'
  // No dialect is asked for: oracle wins, being saved a day after sqlserver.
  expect(await compared()).toEqual([changed, 'oracle', 'sales'])
  expect(await compared({ dialect: 'sqlserver' })).toEqual([changed, 'sqlserver', 'old_sales'])
  // Nothing is saved for mysql, so the tables are derived again and no design of another dialect
  // stands in.
  expect(await compared({ dialect: 'mysql' })).toEqual(derived)
  // The script follows the same choice: "sales" is the oracle design, saved last.
  expect(await call('datamodel_deployment_script')).toContain('CREATE TABLE "sales"')

  // Nobody can tell now what the user has designed: that is said.
  writeFileSync(indexPathIn(host.folder), 'documents: [')
  expect((await compared())[0]).toMatch(/^Derived from .* could not be read: /)
})
