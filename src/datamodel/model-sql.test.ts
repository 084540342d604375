import { afterAll, beforeAll, expect, test } from 'vitest'
import { i18n } from '../locales/i18n'
import type { DataModelEntity, EntityColumn } from './core/entities/entity'
import { addColumn } from './core/sql/sync-statements'
import { planTables } from './core/sql/table-plan'
import { modelSql, saidInSql } from './model-sql'

beforeAll(() => i18n.changeLanguage('de-DE'))
afterAll(() => i18n.changeLanguage('en-US'))

const column = (name: string, primaryKey = false): EntityColumn => ({
  name,
  columnName: name,
  jsonType: 'integer',
  primaryKey,
  nullable: false,
  unique: false,
})
const orders: DataModelEntity = {
  id: 'schema:Order',
  name: 'Order',
  tableName: 'orders',
  source: 'schema',
  columns: [column('id', true), column('amount')],
}

test('the comments of SQL are in the language of its user, and nothing else of it is', () => {
  const sql = modelSql('sqlserver', [orders], [{ id: 'schema:Log', name: 'Log', tableName: 'log' }])
  const comments = sql.split('\n').filter((line) => line.startsWith('-- '))
  expect(comments.filter((line) => !line.startsWith('-- ---'))).toEqual([
    '-- Skript von Korrindal für eine neue Datenbank (SQL Server)',
    '-- Erstellt von Korrindal. Vor dem Ausführen prüfen.',
    '-- Korrindal führt dieses Skript nie selbst in einer Datenbank aus; verwenden Sie dafür ein eigenes Konto.',
    '-- Weitere Tabellen der Spezifikation, die hier fehlen (1): Log.',
    '-- 1. Tabellen (1)',
    '-- Erstellt von Korrindal (SQL Server)',
  ])
  expect(sql).toContain('CREATE TABLE [orders]')

  const stored = { column: column('amount'), type: 'INT', isNullable: false, isIdentity: false }
  const review = addColumn(planTables('mysql', [orders]), orders, stored)
  expect(saidInSql(review)).toBe(
    '-- NUR ZUR PRÜFUNG: Vorhandene Zeilen brauchen zuerst Werte, die den Einschränkungen genügen.\n' +
      review.split('\n')[1],
  )
})
