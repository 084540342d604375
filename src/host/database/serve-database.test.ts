/*
 * Puts the database service to the test through the same named questions that it answers in the
 * program, mostly against a real MariaDB server that is started once for the whole block. Each
 * test saves a profile on a host of its own and asks with the id it got, while a separate root
 * connection changes or watches the server from outside. The server and its data are shared by the
 * tests, so whatever one of them alters there has to be put back or stay out of the others' sight.
 * The last test needs no server, since it is about one that isn't there.
 */
import { copyFileSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createConnection } from 'mysql2/promise'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import type { ProfileWithPassword } from '../../bridge/services/database'
import { databaseErrorMessage } from '../../datamodel/connections/database-error-message'
import { extractEntities } from '../../datamodel/core/entities/extract-entities'
import { reconcileDataModel } from '../../datamodel/core/reconciliation/reconcile'
import { deploymentScript } from '../../datamodel/core/sql/deployment-script'
import { hardDocument } from '../../datamodel/core/test/hard-document'
import { fixture } from '../protocol/test/servers'
import { hostForTests } from '../test/host-for-tests'
import { onlySelect } from './only-select'
import { serveDatabase } from './serve-database'
import { hasMariaDb, startMariaDb } from './test/maria-db-server'

/**
 * It stands unescaped between single quotes in the SQL below, so it must not contain one. It also
 * has to be distinctive, because a later test searches all answers and files for it.
 */
const password = 'kept s3cret'

/**
 * `reader` has rights on `shop` alone, `owner` on everything. `forget()` empties `customers`, so
 * the one row there tells whether it ever ran; the view and the two functions named like built-in
 * ones all lead to it. The long numbers, the BLOB and the names with a dot, a backtick or a
 * semicolon are there to be garbled by careless reading or quoting.
 */
const script = `
CREATE DATABASE shop CHARACTER SET utf8mb4;
CREATE DATABASE model CHARACTER SET utf8mb4;
CREATE USER reader@'%' IDENTIFIED BY '${password}';
GRANT ALL ON shop.* TO reader@'%';
CREATE USER owner@'%' IDENTIFIED BY '${password}';
GRANT ALL ON *.* TO owner@'%';
USE shop;
CREATE TABLE customers (id BIGINT UNSIGNED PRIMARY KEY, settings JSON, mood ENUM('glad','so; so') NOT NULL);
CREATE TABLE \`odd.na\`\`me\` (a INT, b INT, customer BIGINT UNSIGNED, photo BLOB, paid DECIMAL(30,2), at DATETIME,
  PRIMARY KEY (a, b), FOREIGN KEY (customer) REFERENCES customers (id));
CREATE VIEW glad AS SELECT * FROM customers;
INSERT INTO customers VALUES (18446744073709551615, '{"a":1}', 'glad');
INSERT INTO \`odd.na\`\`me\` VALUES (1, 2, NULL, x'00ff', 12345678901234567890.12, '2024-02-29 12:00:00');
CREATE FUNCTION forget() RETURNS INT MODIFIES SQL DATA BEGIN DELETE FROM customers; RETURN 1; END;
CREATE VIEW forgetful AS SELECT forget();
CREATE FUNCTION uuid_to_bin(id TEXT) RETURNS INT RETURN forget();
CREATE FUNCTION \`bit_xor\`(id INT) RETURNS INT RETURN forget();
CREATE SEQUENCE numbers;
USE model;
${deploymentScript('mysql', extractEntities(hardDocument)).sql}
`

/**
 * Given the folder of an earlier host, the new one finds its saved profiles and key, but begins
 * without open connections.
 */
function start(folder?: string) {
  const { host, ask, folder: home } = hostForTests(folder)
  serveDatabase(host)
  return { host, ask, home }
}

// Where `mariadbd` is missing the block is skipped, and its title says why.
describe.skipIf(!hasMariaDb)(`with MariaDB${hasMariaDb ? '' : ': needs mariadbd'}`, () => {
  let server: Awaited<ReturnType<typeof startMariaDb>>
  let profile: ProfileWithPassword

  beforeAll(async () => {
    server = await startMariaDb(script)
    profile = {
      name: 'Shop',
      dialect: 'mysql',
      host: '127.0.0.1',
      port: server.port,
      user: 'reader',
      password,
      database: 'shop',
    }
  })
  // `server` is still undefined if starting it failed, and that failure should be the one that
  // shows.
  afterAll(() => server?.stop())

  // The shared profile has no id, so each call saves a new connection. Nothing connects to the
  // server yet: that happens at the first question.
  async function connect(changes: Partial<ProfileWithPassword> = {}) {
    const { ask, home } = start()
    const { profile: saved, error } = await ask('database:profiles:save', {
      profile: { ...profile, ...changes },
    })
    // Shows the reason of a failed save, before `saved!` would stumble over the missing profile.
    expect(error).toBeUndefined()
    return { ask, home, profileId: saved!.id }
  }

  test('a database shows its tables, columns, keys and rows', async () => {
    const { ask, profileId } = await connect()
    // Whatever isn't a plain table is listed under the views, the sequence `numbers` included.
    expect(await ask('database:tables:list', { profileId })).toEqual({
      success: true,
      tables: [{ name: 'customers' }, { name: 'odd.na`me' }],
      views: ['forgetful', 'glad', 'numbers'],
    })
    // MariaDB keeps JSON as a long text with a check, yet the column has to be reported as `json`.
    // The semicolon within the enum must not cut its type short.
    expect(await ask('database:tables:columns', { profileId, table: 'customers' })).toMatchObject({
      success: true,
      columns: [
        { name: 'id', dataType: 'bigint(20) unsigned', nullable: false, isPrimaryKey: true },
        { name: 'settings', dataType: 'json', nullable: true, isPrimaryKey: false },
        { name: 'mood', dataType: "enum('glad','so; so')", nullable: false, isPrimaryKey: false },
      ],
    })
    expect(await ask('database:tables:foreign-keys', { profileId })).toEqual({
      success: true,
      foreignKeys: [{ table: 'odd.na`me', column: 'customer', refTable: 'customers', refColumn: 'id' }],
    })
    // Every value has to survive the way to the page: bytes as hexadecimal, and the decimal as
    // text, since its 22 digits are more than a JavaScript number holds. The date stays as the
    // server wrote it, without a shift of time zone.
    expect(await ask('database:tables:sample', { profileId, table: 'odd.na`me', limit: 5 })).toEqual({
      success: true,
      rows: [
        {
          a: 1,
          b: 2,
          customer: null,
          photo: '0x00ff',
          paid: '12345678901234567890.12',
          at: '2024-02-29 12:00:00',
        },
      ],
    })
    // The service answers with a raw error, which `databaseErrorMessage` turns into the words that
    // the user reads.
    const gone = await ask('database:tables:columns', { profileId, table: 'orders' })
    expect(databaseErrorMessage(gone.error)).toBe('No table named “orders” exists on this database yet.')
  })

  test('a table that somebody drops is missed, and one without visible columns is not empty', async () => {
    const root = await createConnection({ host: '127.0.0.1', port: server.port, user: 'root' })
    await root.query('CREATE TABLE shop.passing (id INT)')
    const { ask, profileId } = await connect()
    // Listing first makes sure that the connection is open and has seen the table before it is
    // dropped.
    expect(JSON.stringify(await ask('database:tables:list', { profileId }))).toContain('passing')
    await root.query('DROP TABLE shop.passing')
    const { error } = await ask('database:tables:columns', { profileId, table: 'passing' })
    expect(databaseErrorMessage(error)).toBe('No table named “passing” exists on this database yet.')

    await root.query(`CREATE USER cleaner@'%' IDENTIFIED BY '${password}'`)
    // The right to delete makes the table visible to this user, but not its columns. An empty list
    // would look like a table without columns, so an error is expected instead.
    await root.query("GRANT DELETE ON shop.customers TO cleaner@'%'")
    await root.end()
    const cleaner = await connect({ user: 'cleaner' })
    expect(
      await cleaner.ask('database:tables:columns', { profileId: cleaner.profileId, table: 'customers' }),
    ).toEqual({ success: false, error: 'This user may not see its columns.' })
  })

  test('tables made by our own script match the model', async () => {
    // `reader` has no rights on `model`, so this takes `owner`.
    const { ask, profileId } = await connect({ user: 'owner', database: 'model' })
    const { tables } = await ask('database:tables:list', { profileId })
    const liveTables = []
    for (const table of tables!) {
      const { columns } = await ask('database:tables:columns', { profileId, table: table.name })
      liveTables.push({ ...table, columns: columns! })
    }
    const { foreignKeys } = await ask('database:tables:foreign-keys', { profileId })
    // The document has gone full circle: into a script, onto the server, and back through the
    // service. Zero everywhere means that no type, key or name changed on the way as far as the
    // comparison can tell.
    const { summary } = reconcileDataModel({ doc: hardDocument, liveTables, liveForeignKeys: foreignKeys })
    expect(summary).toMatchObject({ missing: 0, drift: 0, extra: 0, warningItems: 0 })
  })

  test('a query reads, and the server stops after 200 of a billion rows', async () => {
    const { ask, profileId } = await connect()
    const { rows, ...rest } = await ask('database:query', {
      profileId,
      sql: 'SELECT seq, seq, 1 AS one FROM seq_1_to_1000000000;',
    })
    // Two columns called `seq` would fall together in a row object, so the second becomes `seq_2`.
    // `rowCount` counts the rows that were delivered, not the billion that the statement could
    // give.
    expect(rest).toEqual({
      success: true,
      columnsOut: ['seq', 'seq_2', 'one'],
      secretColumns: [],
      rowCount: 200,
      capped: 200,
    })
    expect(rows).toHaveLength(200)
    const root = await createConnection({ host: '127.0.0.1', port: server.port, user: 'root' })
    const running =
      "SELECT info FROM information_schema.processlist WHERE user = 'reader' AND info IS NOT NULL"
    // The statement has to vanish from the server's list of running ones, which may take a moment,
    // hence the polling. The root connection that asks is left out by the user name.
    await expect.poll(async () => (await root.query(running))[0]).toEqual([])
    await root.end()
  })

  test('a long id keeps its last digits, and a short one stays a number', async () => {
    const { ask, profileId } = await connect()
    // This is 2^64 - 1, the largest that BIGINT UNSIGNED holds and far beyond the 2^53 up to which
    // JavaScript counts exactly.
    const largest = '18446744073709551615'
    const { rows } = await ask('database:tables:sample', { profileId, table: 'customers' })
    expect(rows).toEqual([{ id: largest, settings: '{"a":1}', mood: 'glad' }])
    // The first that JavaScript rounds, and the last that it doesn't.
    const sql = 'SELECT id, -9007199254740993 AS rounded, 9007199254740991 AS exact FROM customers'
    // As a number, -9007199254740993 would turn into -9007199254740992, so it comes as text.
    // 9007199254740991 is 2^53 - 1 and may stay a number.
    expect((await ask('database:query', { profileId, sql })).rows).toEqual([
      { id: largest, rounded: '-9007199254740993', exact: 9007199254740991 },
    ])
  })

  test('a query leaves no connection behind, whether it succeeds or not', async () => {
    const { ask, profileId } = await connect()
    const root = await createConnection({ host: '127.0.0.1', port: server.port, user: 'root' })
    const ids = async () => {
      const [rows] = await root.query("SELECT id FROM information_schema.processlist WHERE user = 'reader'")
      return (rows as { id: number }[]).map(({ id }) => id)
    }
    // The first question opens the connection that is kept for later ones. Its id goes into
    // `before`, so that only connections added afterwards count as left behind.
    await ask('database:tables:list', { profileId })
    const before = await ids()
    // The second statement names a column that doesn't exist, so a failure stands between two
    // successes.
    for (const sql of ['SELECT 1', 'SELECT nothing', 'SELECT 2'])
      await ask('database:query', { profileId, sql })
    expect(await ask('database:test', { profile: { ...profile, id: profileId } })).toMatchObject({
      success: true,
    })
    await expect.poll(async () => (await ids()).filter((id) => !before.includes(id))).toEqual([])

    // Its profile changes while it waits for a table.
    await root.query('LOCK TABLES shop.customers WRITE')
    // It isn't awaited here, because it can't end before the root connection gives up its lock.
    const reads = ask('database:tables:sample', { profileId, table: 'customers' })
    const isWaiting = "SELECT id FROM information_schema.processlist WHERE state LIKE 'Waiting for table%'"
    // Only once the server reports the waiting is the read truly under way; saving the profile
    // earlier would test nothing.
    await expect.poll(async () => (await root.query(isWaiting))[0]).toHaveLength(1)
    // Saving makes the service forget the open database. The read that is still waiting on it has
    // to finish all the same, and the old connection may go only then.
    await ask('database:profiles:save', { profile: { ...profile, id: profileId } })
    await root.query('UNLOCK TABLES')
    expect(await reads).toMatchObject({ success: true })
    const left = async () => (await ids()).filter((id) => before.includes(id)).length
    await expect.poll(left, { message: 'the old connection ends' }).toBeLessThan(before.length)
    await root.end()
  })

  test('who names no database sees the tables of all', async () => {
    // Without a database the names carry their schema. `model` doesn't appear, as `reader` has no
    // rights there.
    const { ask, profileId } = await connect({ database: '' })
    expect(await ask('database:tables:list', { profileId })).toEqual({
      success: true,
      tables: [
        { schema: 'shop', name: 'customers' },
        { schema: 'shop', name: 'odd.na`me' },
      ],
      views: ['shop.forgetful', 'shop.glad', 'shop.numbers'],
    })
    const settings = { name: 'settings', dataType: 'json', nullable: true, isPrimaryKey: false }
    expect(await ask('database:tables:columns', { profileId, table: 'shop.customers' })).toMatchObject({
      columns: [{ name: 'id' }, settings, { name: 'mood' }],
    })
    // The table's own name contains a dot, so only the first one in `shop.odd.na`me` parts schema
    // and table.
    expect(await ask('database:tables:foreign-keys', { profileId })).toMatchObject({
      foreignKeys: [{ table: 'shop.odd.na`me', refTable: 'shop.customers' }],
    })
  })

  test('a failure that only the connection hears of ends the question', async () => {
    const { ask, profileId } = await connect()
    // The error has to arrive and name the column. If it got lost on the connection, this question
    // would stay open until the test runs out of time.
    const { error } = await ask('database:query', { profileId, sql: 'SELECT 1 AS __proto__' })
    expect(error).toContain('__proto__')
  })

  test('a password from under another key has to be entered again', async () => {
    const { home, profileId } = await connect()
    const elsewhere = start()
    // Only the profiles move, not `key.json`: the other folder's vault has a key of its own and
    // can't unseal the password.
    copyFileSync(join(home, 'databases.json'), join(elsewhere.home, 'databases.json'))
    const { error } = await elsewhere.ask('database:tables:list', { profileId })
    expect(databaseErrorMessage(error)).toMatch(/^The saved password can no longer be read/)
    // Saving with the same id and the password in the clear seals it anew, under the key of this
    // folder.
    const again = { profile: { ...profile, id: profileId } }
    expect(await elsewhere.ask('database:profiles:save', again)).toMatchObject({ success: true })
    expect(await elsewhere.ask('database:tables:list', { profileId })).toMatchObject({ success: true })
  })

  test('nothing but a SELECT that reads gets through', async () => {
    // `owner` may do everything on the server, so a refusal here can't come from missing rights.
    const { ask, profileId } = await connect({ user: 'owner' })
    const refused = ['SELECT 1; DROP TABLE customers', 'CALL forget()', "SELECT 1 INTO OUTFILE '/tmp/never'"]
    for (const sql of refused)
      expect((await ask('database:query', { profileId, sql })).error).toMatch(/^Only a single SELECT/)
    for (const sql of ['SELECT forget()', "SELECT LOAD_FILE('/etc/hostname')"])
      expect((await ask('database:query', { profileId, sql })).error).toMatch(
        /^Only functions that are known/,
      )
    // MariaDB has none of its own, and takes the second for its own only without the space.
    for (const sql of ["SELECT UUID_TO_BIN('a')", 'SELECT BIT_XOR (1)'])
      expect((await ask('database:query', { profileId, sql })).error).toMatch(/function that somebody wrote/)
    // No parser can know what a view does.
    const { error } = await ask('database:query', { profileId, sql: 'SELECT * FROM forgetful' })
    expect(error).toMatch(/READ ONLY transaction/)
    // `forget()` would have emptied the table. The row that is left shows that none of the
    // statements above got it to run for good.
    expect(
      await ask('database:query', { profileId, sql: 'SELECT COUNT(*) AS left_over FROM customers' }),
    ).toMatchObject({
      rows: [{ left_over: 1 }],
    })
  })

  test('whatever a server begins each connection with, it is read in our way', async () => {
    const root = await createConnection({ host: '127.0.0.1', port: server.port, user: 'root' })
    // The server runs this for each new connection, except for users with administrative rights.
    // That is why the test asks as `reader` and not as `owner`.
    await root.query("SET GLOBAL init_connect = 'SET NAMES latin1, autocommit = 0; START TRANSACTION'")
    const { ask, profileId } = await connect()
    // Of these characters latin1 has only the ü, and the emoji takes four bytes in UTF-8, so the
    // text comes back whole only if the connection's character set was put right.
    expect(await ask('database:query', { profileId, sql: "SELECT 'glücklich 日 😀' AS mood" })).toMatchObject(
      {
        rows: [{ mood: 'glücklich 日 😀' }],
      },
    )
    // The transaction that `init_connect` has opened is not read-only, so ours must take its
    // place.
    const { error } = await ask('database:query', { profileId, sql: 'SELECT * FROM forgetful' })
    expect(error).toMatch(/READ ONLY transaction/)
    // Nor does what was read stay locked.
    await ask('database:tables:sample', { profileId, table: 'customers' })
    // The setting is global and would otherwise reach the connections of all later tests.
    await root.query("SET GLOBAL init_connect = ''")
    // A transaction left open after the sample would hold a lock on the table's definition and
    // block the ALTER. Five seconds make that a quick failure instead of a very long wait.
    await root.query('SET SESSION lock_wait_timeout = 5')
    await root.query('ALTER TABLE shop.customers ADD COLUMN passing INT')
    // Other tests compare the columns and rows of `customers`, so the extra column has to go
    // again.
    await root.query('ALTER TABLE shop.customers DROP COLUMN passing')
    await root.end()
  })

  test('whatever is hidden between quotes and comments stays hidden from the server, too', async () => {
    const signs = ["'", '"', '\\', '--', '#', '/*', '*/', '/**/', '\n', ' ']
    const ends = ['', "'", '"', '*/', "#'", '#"', "-- '"]
    // Each level appends each sign to each shorter run: `runsOf(1)` gives 10 runs, `runsOf(2)`
    // gives 100.
    const runsOf = (count: number): string[] =>
      count === 0 ? [''] : runsOf(count - 1).flatMap((run) => signs.map((sign) => run + sign))
    const statements = new Set<string>()
    for (const run of runsOf(4))
      for (const end of ends)
        try {
          // `onlySelect` throws for what it refuses, and such a candidate is simply dropped. The
          // set keeps what it returns, and equal statements once.
          statements.add(onlySelect(`SELECT 1 ${run} INTO @x ${end}`, 'mysql'))
        } catch {}

    // These connections go around the service and its read-only transaction, so that nothing but
    // `onlySelect` stands between the statement and the server.
    const login = { host: '127.0.0.1', port: server.port, user: 'owner', password }
    let understood = 0
    // All eight workers draw from this one iterator, so each statement is handed out once.
    const left = statements.values()
    const tryThem = async () => {
      const database = await createConnection(login)
      // With an empty mode the backslash escapes and double quotes enclose a text, whatever the
      // server's default is.
      await database.query("SET sql_mode = ''")
      for (const statement of left) {
        // A statement that the server can't parse proves nothing and is passed over.
        if (!(await database.query(statement).catch(() => null))) continue
        understood++
        // A user variable belongs to its connection, so this has to ask on the same one. It would
        // hold a value if the `INTO` had taken effect; one never set is null.
        const [rows] = await database.query('SELECT @x AS x')
        expect(rows, statement).toEqual([{ x: null }])
      }
      await database.end()
    }
    // Side by side: there are thousands, which mostly wait for the server.
    await Promise.all(Array.from({ length: 8 }, tryThem))
    // Without this the test would also pass if the server had rejected every single statement.
    expect(understood).toBeGreaterThan(100)
    // On a busy machine that takes its time.
  })

  test('what was missing, has ended or was changed is not remembered: the next question connects anew', async () => {
    // The folder exists, but the file doesn't until it is copied there, after the first question
    // has failed.
    const caPath = join(mkdtempSync(join(tmpdir(), 'korrindal-authority-')), 'later.pem')
    const { ask, profileId } = await connect({ tls: 'required', caPath })
    // Gives the names or else the error, so that each step below can expect either.
    const tables = async () => {
      const { tables, error } = await ask('database:tables:list', { profileId })
      return tables?.map(({ name }) => name) ?? error
    }
    expect(await tables()).toContain('could not be read')
    copyFileSync(fixture('certificate.pem'), caPath)
    expect(await tables()).toEqual(['customers', 'odd.na`me'])

    const root = await createConnection({ host: '127.0.0.1', port: server.port, user: 'root' })
    const [lines] = await root.query("SELECT id FROM information_schema.processlist WHERE user = 'reader'")
    // Ends the connections from the server's side, those of earlier tests included. One that has
    // gone by itself meanwhile makes KILL fail, which doesn't matter.
    for (const { id } of lines as { id: number }[]) await root.query(`KILL ${id}`).catch(() => {})
    // Our end hears of it a moment later.
    await new Promise((done) => setTimeout(done, 200))
    expect(await tables()).toEqual(['customers', 'odd.na`me'])

    // The same id now leads to another user and database, and no longer asks for TLS. Seeing a
    // table of `model` shows that the old connection wasn't used again.
    const changed = { ...profile, id: profileId, user: 'owner', database: 'model' }
    await ask('database:profiles:save', { profile: changed })
    expect(await tables()).toContain('chickens')
    await ask('database:profiles:delete', { id: profileId })
    // Even with a connection open a moment ago, a deleted profile must not answer any more.
    expect(await tables()).toBe('This connection is no longer there.')
    await root.end()
  })

  test('a password is stored sealed, stays when none is given, and comes back nowhere', async () => {
    const { ask, home, profileId } = await connect()
    const changed = { ...profile, id: profileId, name: 'Our shop', password: '' }
    // In turn: a save without a password, a test that has to fall back on the stored one, the list
    // as a fresh host on the same folder reads it, and a failed login, whose error text must not
    // give the password away either.
    const answers = [
      await ask('database:profiles:save', { profile: changed }),
      await ask('database:test', { profile: changed }),
      await start(home).ask('database:profiles:list'),
      await ask('database:test', { profile: { ...changed, user: 'nobody' } }),
    ]
    expect(answers[1]).toEqual({ success: true, serverVersion: expect.stringContaining('MariaDB') })
    expect(answers[2]).toMatchObject({ profiles: [{ id: profileId, name: 'Our shop' }] })
    const files = readdirSync(home).map((name) => readFileSync(join(home, name), 'utf8'))
    // Searches the answers and every file of the folder, the key file among them.
    expect(JSON.stringify([answers, files])).not.toContain(password)
    const keyFile = readFileSync(join(home, 'key.json'), 'utf8')
    // Whether the key lies in the system's key store depends on the machine, so the expected
    // answer is taken from the key file.
    const isInKeyStore = 'keyStore' in JSON.parse(keyFile)
    expect(await ask('database:vault')).toEqual({ success: true, isInKeyStore })
    await ask('database:profiles:delete', { id: profileId })
    // It would come back without its password.
    const { error } = await ask('database:profiles:save', { profile: changed })
    expect(error).toMatch(/It has been deleted meanwhile/)
    expect(await ask('database:profiles:list')).toEqual({ success: true, profiles: [] })
    expect(await ask('database:tables:list', { profileId })).toMatchObject({ success: false })
    expect(await ask('database:profiles:save', { profile }), 'a new one').toMatchObject({ success: true })
  })

  // Each row holds a title, what differs from the shared profile, and how the message has to
  // begin. The rows can't contain the profile itself, which `beforeAll` fills in only after they
  // have been evaluated.
  test.each<[string, Partial<ProfileWithPassword>, RegExp]>([
    ['a wrong password', { password: 'guessed' }, /^Authentication failed/],
    ['an unknown database', { database: 'shoq', user: 'owner' }, /^Database or service unavailable/],
    ['a database that this user may not see', { database: 'shoq' }, /^Database or service unavailable/],
    ['a certificate of its own making', { tls: 'required' }, /^TLS negotiation failed: .*self-signed/],
    [
      'a certificate for another host',
      { tls: 'required', host: '::ffff:127.0.0.1', caPath: fixture('certificate.pem') },
      /^TLS negotiation failed: .*altnames/,
    ],
    [
      'a certificate file that is not there',
      { tls: 'required', caPath: '/nowhere.pem' },
      /^TLS negotiation failed/,
    ],
  ])('%s is told apart', async (_, changes, message) => {
    const { ask } = start()
    // `database:test` connects without saving anything, and the password comes along in the
    // profile.
    const { error } = await ask('database:test', { profile: { ...profile, ...changes } })
    expect(databaseErrorMessage(error)).toMatch(message)
  })

  test('a certificate can be made known, here or for everything, or trusted without a look', async () => {
    const { ask } = start()
    const { ask: askKnowing, host } = start()
    const tls = { caEnabled: true, caCertPath: fixture('certificate.pem') }
    // The settings of this host's folder name the certificate, so the profile itself doesn't have
    // to. The other host has no such settings and gets it, or the order to trust, with each
    // profile.
    writeFileSync(join(host.folder, 'settings.json'), JSON.stringify({ tls }))
    expect(await askKnowing('database:test', { profile: { ...profile, tls: 'required' } })).toMatchObject({
      success: true,
    })
    for (const trust of [{ caPath: fixture('certificate.pem') }, { trustServerCertificate: true }])
      expect(
        await ask('database:test', { profile: { ...profile, tls: 'required', ...trust } }),
      ).toMatchObject({
        success: true,
      })
  })
})

// It stands outside the block above, so it also runs where MariaDB is missing.
test.each(['mysql', 'sqlserver', 'oracle'] as const)('a server of %s that is not there', async (dialect) => {
  const { ask } = start()
  // `localhost` may stand for an IPv4 and an IPv6 address, and a failure at both still has to read
  // as one refusal. Names under `.invalid` are reserved and never resolve.
  for (const [host, message] of [
    ['127.0.0.1', /^Connection refused/],
    ['localhost', /^Connection refused/],
    ['nowhere.invalid', /^Cannot resolve the host/],
  ] as const) {
    const profile = { name: '', dialect, host, port: 1, user: 'a', password: 'b', database: 'c' }
    expect(databaseErrorMessage((await ask('database:test', { profile })).error)).toMatch(message)
  }
})
