/*
 * Marks out from both sides what `onlySelect` lets through: statements that must pass, and others
 * that must be refused because they write, lock, call something unknown or hide a second
 * statement. Each row pairs a statement with the dialects it is tried under, since quoting,
 * comments and statement ends differ between them. Two further tests check the exact text that is
 * handed on and how `storedFunction` recognises a call.
 */
import { expect, test } from 'vitest'
import type { DialectId } from '../../datamodel/core/sql/dialects'
import { storedFunction } from './known-functions'
import { onlySelect } from './only-select'

const every: DialectId[] = ['mysql', 'sqlserver', 'oracle']

// Many of these contain a refused word where it does no harm: in a text, a comment, a quoted name,
// as part of a longer word like `updated_at`, or in a reading clause like `MERGE JOIN`. They guard
// against patterns that grow too greedy.
test.each<[DialectId[], string, string?]>([
  [every, "SELECT 'DELETE; it''s INTO' AS note, updated_at -- ; DROP\n FROM orders;"],
  [every, 'select id, (select max(x) from b where b.id = a.id) top from a union all select 1, 2 from c'],
  [every, 'WITH recent AS (SELECT * FROM orders) SELECT * FROM recent WHERE total > 1.5e3'],
  [every, '(SELECT 1 FROM a) UNION (SELECT 2 FROM b)'],
  [every, 'SELECT "into", a.b /* FOR UPDATE */ FROM t ORDER BY b DESC;;'],
  [
    ['mysql'],
    "SELECT `update`, REPLACE(a, 'x', 'y'), INSERT(a, 1, 2, 'b'), IF(open, 1, 0) FROM t # why; not",
  ],
  [['mysql'], String.raw`SELECT 'it\'s; INTO', "a\"; b" FROM t LIMIT 5`],
  [
    ['mysql'],
    'SELECT * FROM (WITH a AS (SELECT 1) SELECT * FROM a) x JOIN y USE INDEX FOR JOIN (i) USING (id)',
  ],
  [
    ['sqlserver'],
    "SELECT TOP (5) [set], N'EXEC', @@VERSION FROM dbo.Conversation WITH (NOLOCK) OPTION (MERGE JOIN)",
  ],
  [['sqlserver'], 'SELECT a FROM #t ORDER BY a OFFSET 5 ROWS FETCH NEXT 5 ROWS ONLY'],
  [['mysql'], "SELECT /*+ NO_ICP(t) */ @@version, @'a' FROM t"],
  [['oracle'], 'SELECT a.x, SYSDATE FROM a, b WHERE a.id = b.id(+) FETCH FIRST 5 ROWS ONLY'],
  [
    ['mysql', 'oracle'],
    'WITH a (x, y) AS (SELECT COUNT(*), CAST(b AS CHAR(5)) FROM t WHERE (c, d) IN ((1, 2))) SELECT x FROM a',
  ],
  [
    ['sqlserver'],
    "SELECT t.x, p.doc.value('(/a)[1]', 'int') FROM (VALUES (1), (2)) AS t (x) CROSS APPLY STRING_SPLIT(@a, ',') s",
  ],
  [['oracle'], 'SELECT DBMS_LOB.SUBSTR(a.note, 9, 1), a.doc.getStringVal() FROM a'],
])('%s may run %s', (dialects, sql) => {
  // The dialect is passed as the message, so a failure tells which one of the row refused.
  for (const dialect of dialects) expect(() => onlySelect(sql, dialect), dialect).not.toThrow()
})

test('the server gets the statement without comments and its end', () => {
  expect(onlySelect('/* a */ SELECT 1/**/+ 2 -- b\nFROM t -- c\n ; ', 'oracle')).toBe(
    '  SELECT 1 + 2   FROM t',
  )
  // MySQL reads settings from a hint like this one, here one that would lift the time limit. It
  // counts as a comment and does not reach the server.
  expect(onlySelect('SELECT /*+ SET_VAR(max_execution_time=0) */ 1', 'mysql')).toBe('SELECT   1')
})

// These are proper SELECTs that are refused for what they call. Spaces, comments, quotes, a schema
// in front or nesting inside a known function must not hide the name.
test.each<[DialectId[], string]>([
  [['mysql'], "SELECT LOAD_FILE('/etc/passwd')"],
  [['mysql'], "SELECT load_file /**/ ('/etc/passwd') FROM a"],
  [['mysql'], 'SELECT `forget`()'],
  [['mysql'], 'SELECT shop.forget() FROM a'],
  [['mysql'], "SELECT GET_LOCK('a', 9)"],
  [['mysql'], 'SELECT 1 FROM a WHERE (SELECT UPPER(sleep(9)))'],
  [['sqlserver'], 'SELECT dbo.forget(1)'],
  [['sqlserver'], "SELECT * FROM [fn_trace_gettable]('c:\\a.trc', 1)"],
  [['oracle'], 'SELECT forget(1) FROM dual'],
  [['oracle'], "SELECT utl_http.request('http://a.test') FROM dual"],
  [['oracle'], "SELECT HTTPURITYPE('http://a.test').getclob() FROM dual"],
  [['oracle'], "SELECT dbms_xmlquery.newcontext('begin null; end;') FROM dual"],
])('%s may not call what %s does', (dialects, sql) => {
  // Both refusals, for a function and for the statement as a whole, begin with this word, so
  // either satisfies the test.
  for (const dialect of dialects) expect(() => onlySelect(sql, dialect), dialect).toThrow('Only')
})

test('a stored function is known by its name alone, where a column would look the same', () => {
  // Each row holds an owner, or null, and a name as the catalogue spells it.
  const stored = [
    ['SHOP', 'FORGET'],
    [null, 'FORGET'],
    [null, 'Tools'],
  ]
  const called = (sql: string) => storedFunction(sql, 'oracle', stored)
  // Oracle runs a function without brackets, so the bare name must be enough. Unquoted names count
  // as upper case there, which makes `forget` match 'FORGET'.
  expect(called('SELECT forget FROM dual')).toBe('FORGET')
  expect(called('SELECT shop."FORGET" FROM dual')).toBe('FORGET')
  expect(called('SELECT "Tools".run FROM dual')).toBe('Tools')
  // None of these is a call: `t.forget` belongs to the table `t`, unquoted `tools` means TOOLS and
  // not 'Tools', and the last is a text.
  expect(called("SELECT t.forget, tools, 'FORGET' FROM t")).toBeUndefined()
})

test.each<[DialectId[], string]>([
  [every, ''],
  [every, 'DELETE FROM orders'],
  [every, 'SELECT 1 FROM a; DELETE FROM a'],
  [every, 'SELECT 1 FROM a; SELECT 2 FROM a'],
  [every, 'SELECT * INTO copied FROM a'],
  [every, "SELECT 'a FROM a"],
  [every, 'SELECT 1 /* a /* b */ */ FROM a'],
  [every, 'WITH a AS (SELECT 1 FROM b) DELETE FROM c'],
  [every, 'CALL refresh()'],
  [['mysql', 'oracle'], 'SELECT * FROM a FOR/**/update'],
  [['mysql'], 'SELECT * FROM a FOR SHARE'],
  [['mysql'], 'SELECT * FROM a LOCK IN SHARE MODE'],
  [['mysql'], "SELECT 1 /*!50000 INTO OUTFILE '/tmp/x' */"],
  [['mysql'], 'SELECT 1 /*M! INTO @x */'],
  [['mysql'], 'SELECT 1 INTO@x'],
  [['mysql'], 'SELECT 1.0INTO @x'],
  [['mysql'], 'SELECT 1e0INTO @x'],
  // The comment leaves a space behind, which would make a comment of the signs before it.
  [['mysql'], 'SELECT 1 --/**/\'\n INTO OUTFILE "/tmp/x" -- \''],
  [['mysql'], String.raw`SELECT '\' INTO OUTFILE ''/tmp/x`],
  [['mysql'], 'SELECT * FROM a PROCEDURE ANALYSE()'],
  [['mysql', 'sqlserver'], 'SELECT NEXT VALUE FOR numbers'],
  [['sqlserver'], 'SELECT 1 DELETE FROM a'],
  [['sqlserver'], 'SELECT 1DELETE FROM a'],
  [['sqlserver'], 'SELECT $1DELETE FROM a'],
  [['sqlserver'], 'SELECT 1 x RECEIVE * FROM a'],
  [['sqlserver'], 'SELECT 1 SELECT 2'],
  [['sqlserver'], '(SELECT 1) SELECT 2'],
  [['sqlserver'], 'SELECT 1 USE planning'],
  [['sqlserver'], 'SELECT TOP 5 WITH TIES b FROM a ORDER BY b SELECT 2'],
  [['sqlserver'], 'SELECT 1 small SELECT 2'],
  [['sqlserver'], "SELECT 1 FROM a EXEC xp_cmdshell 'dir'"],
  [['sqlserver'], "SELECT * FROM OPENQUERY(other, 'DELETE FROM a')"],
  [['sqlserver'], 'SELECT * FROM a WITH (UPDLOCK)'],
  [['sqlserver'], 'SELECT [a]]; b] FROM a DROP TABLE a'],
  [['oracle'], "SELECT q'[ ' ]' || ' FROM dual FOR UPDATE --' FROM dual"],
  [['oracle'], 'SELECT numbers.NEXTVAL FROM dual'],
  [['oracle'], 'WITH FUNCTION f RETURN NUMBER IS BEGIN RETURN 1; END; SELECT f FROM dual'],
])('%s may not run %s', (dialects, sql) => {
  // The longer wording is required here, so a refusal that came merely from an unknown function
  // would not pass.
  for (const dialect of dialects)
    expect(() => onlySelect(sql, dialect), dialect).toThrow('Only a single SELECT')
})
