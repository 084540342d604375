/*
 * Runs `codeByName` on small projects written to temporary folders and checks the text that it
 * returns. Tests build their files with `project`, ask for one or more names on behalf of a `near`
 * file, and compare either the places in the `--- path:line ---` headings or the wording itself.
 * The table covers which definitions a name leads to, and in which order. The tests after it cover
 * what is said when something is missing, how files and folders are shown, what must stay hidden,
 * and how long hostile-looking text may take.
 */
import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { codeByName } from './code-by-name'

/**
 * Takes paths relative to the root, with their contents, and returns the root. Calls never share a
 * folder, so the files of one test can't turn up in the answers of another.
 */
function project(files: Record<string, string>): string {
  const root = mkdtempSync(join(tmpdir(), 'asked-'))
  for (const [path, text] of Object.entries(files)) {
    // With `recursive`, a folder that already exists is no error, which matters as soon as two
    // files share one, such as `Orders/Buy.cs` and `Orders/Find.cs`.
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), text)
  }
  return root
}

/** The places that an answer shows. */
const placesIn = (text: string) => Array.from(text.matchAll(/^--- (\S+) .*---$/gm), ([, place]) => place)

const orders = `namespace Shop.Orders
{
    public class Find
    {
        public record Query(int Id) : IRequest<Order>;

        public class Handler : IRequestHandler<Query, Order>
        {
            public async Task<Order> Handle(Query query)
            {
                return await db.Orders.FindAsync(query.Id);
            }
        }
    }
}`

// Each row holds the name asked for, the files, the file that asks, and the expected places in
// order. Most rows also hold a decoy that must stay out: `Other.java` has an `export` too, but
// doesn't extend `Resource`. For `OrderEntity`, `db/2.sql` has to come before `db/10.sql`, so
// sorting the paths as plain text would fail.
test.each<[string, Record<string, string>, string, string[]]>([
  [
    'Find.Handler.Handle',
    {
      'Orders/Buy.cs': orders.replaceAll('Find', 'Buy'),
      'Orders/Find.cs': orders,
      'Order.cs': 'public class Order { public Price Price { get; set; } }',
      'Price.cs': 'public record Price(decimal Amount);',
    },
    'Orders/OrdersController.cs',
    ['Orders/Find.cs:9', 'Order.cs:1', 'Orders/Find.cs:5', 'Price.cs:1'],
  ],
  [
    'orders::list',
    {
      'src/orders/mod.rs': 'mod list;\nuse list::list_orders as list;\nfn app() { get(list) }',
      'src/orders/list.rs': 'pub async fn list_orders() -> Json<Order> {\n}',
      'src/cli.rs': 'fn list() {}',
    },
    'src/orders/mod.rs',
    ['src/orders/list.rs:1'],
  ],
  [
    'removeOrders',
    {
      'client/actions.js': 'export function removeOrders() {}',
      'server/routes.js': "const removeOrders = require('./orders/remove')",
      'server/orders/remove.js': 'const x = 1\nmodule.exports = (req, res) => {\n  res.send(req.body.ids)\n}',
    },
    'server/routes.js',
    ['server/orders/remove.js:1'],
  ],
  [
    'Order',
    {
      'server/orders.js': "const Order = require('./models').order",
      'server/models/order.js':
        "module.exports = (sequelize) => {\n  const order = sequelize.define('order', {\n    price: 1,\n  })\n}",
    },
    'server/orders.js',
    ['server/models/order.js:2'],
  ],
  [
    'Resource.export',
    {
      'src/Resource.java': 'abstract class Resource {\n  abstract Response export(String id);\n}',
      'src/Patients.java':
        'class Patients extends Resource {\n  Response export(String id) {\n    return accepted();\n  }\n}',
      'src/Other.java': 'class Other {\n  Response export(String id) {\n    return ok();\n  }\n}',
    },
    'src/Resource.java',
    ['src/Resource.java:2', 'src/Patients.java:2'],
  ],
  [
    'impl From<Order> for v1::Order',
    {
      'src/bridge.rs':
        'impl From<Person> for v1::Person {\n}\nimpl From<crate::Order> for v1::Order {\n  fn from(one: crate::Order) -> Self {\n  }\n}',
    },
    'src/main.rs',
    ['src/bridge.rs:3'],
  ],
  [
    'ordersRepository',
    {
      'src/orders.service.ts':
        'class OrdersService {\n  constructor(\n    @Inject(Order)\n    private ordersRepository: Repository<Order>,\n  ) {}\n}',
      'src/order.entity.ts': "@Entity({\n  name: 'orders',\n})\nexport class Order {\n  price: number\n}",
    },
    'src/orders.controller.ts',
    ['src/orders.service.ts:2', 'src/order.entity.ts:1'],
  ],
  [
    'OrderService.find',
    {
      'src/Orders.java': 'class Orders {\n  OrderService service;\n}',
      'src/Services.kt':
        'class CartService {\n  fun find() = 1\n}\nclass OrderService {\n  suspend fun find(\n    id: Int\n  ): Order {\n    return one(id)\n  }\n}',
    },
    'src/Orders.java',
    ['src/Services.kt:5'],
  ],
  [
    'OrderEntity',
    {
      'src/OrderEntity.java': '@Entity\n@Table(name = "orders")\nclass OrderEntity {\n  String note;\n}',
      'db/2.sql': 'CREATE TABLE carts (id int);\n\nCREATE TABLE shop.orders (\n  note text NOT NULL\n);',
      'db/10.sql':
        'ALTER TABLE orders OWNER TO shop;\nALTER TABLE orders ALTER COLUMN note DROP NOT NULL;\nCREATE TABLE orders_old (id int);',
    },
    'src/Orders.java',
    ['src/OrderEntity.java:1', 'db/2.sql:3', 'db/10.sql:2'],
  ],
  [
    'Size',
    {
      'src/size.rs':
        'pub enum Size {\n  Small,\n}\nimpl Size {\n}\nimpl Drop for Size {\n}\nimpl FromStr for Size {\n}\nimpl From<Size> for u8 {\n}',
    },
    'src/main.rs',
    ['src/size.rs:1', 'src/size.rs:8'],
  ],
])(
  '%s is what the asking file means by it, with the types that it is made of',
  async (name, files, near, places) => {
    // Compares whole lists, so a place too many or in another order fails just as a missing one
    // does.
    expect(placesIn(await codeByName(project(files), [name], near))).toEqual(places)
  },
)

test('where else something of that name stands is said, and what is not there', async () => {
  const root = project({
    'src/app.py': 'from packaged.orders import OrderMixin\nclass View(OrderMixin): pass',
    'src/orders.py': 'class Order(Base):\n    def total(self):\n        return 1',
    'src/carts.py':
      'class Cart:\n    def total(self):\n        return 2\n    def count(self):\n        return 3',
  })
  expect(await codeByName(root, ['OrderMixin'], 'src/app.py')).toContain(
    '--- OrderMixin is not defined here ---\nIt is imported from packaged.orders.',
  )
  // Without the `m` flag, `^` and `$` hold for the whole answer: first the class that was found,
  // then that it lacks `count`, and last the other class that has one.
  expect(await codeByName(root, ['Order.count'], 'src/app.py')).toMatch(
    /^--- src\/orders\.py:1 ---\nclass Order[\s\S]*--- Order has no count of its own here ---\n\n\(Also src\/carts\.py:4 in Cart\)$/,
  )
  expect(await codeByName(root, ['total'], 'src/app.py')).toMatch(
    /in (Order|Cart) ---[\s\S]*\(Also src\/\w+\.py:2 in /,
  )
})

test('files, some of their lines, folders and words are shown as somebody with an editor would see them', async () => {
  const lines = Array.from({ length: 1200 }, (_, at) => `  const value${at + 1} = read(${at + 1})`)
  const columns = Array.from({ length: 12 }, (_, at) => `  column${at} text NOT NULL,`)
  const root = project({
    'src/app.ts': `export function all() {\n${lines.join('\n')}\n  return values\n}`,
    'db/pets.sql': `CREATE TABLE pets (\n${columns.join('\n')}\n);`,
    'docs/sign-in.adoc': 'Send the "Api-Key" of a user,\nor a password.',
    '.env.sample': 'SHOP_NAME=Pets\nSHOP_PASSWORD=swordfish',
    'requirements/base.txt': 'shop-kit==10.6.0',
    Pipfile: '[packages]\nshop-kit = "*"',
    'src/rules.rs': 'macro_rules! open_to {\n    ($who:ident) => { $who.may() };\n}',
    'src/auth/guard.ts': 'export const roles = 1',
    'src/auth/rules/admin.ts': '// roles\nexport const may = roles',
    'tests/guard.test.ts': 'roles',
  })
  const ask = (name: string) => codeByName(root, [name], 'src/main.ts')
  expect(await ask('src/app.ts:11-12')).toBe(
    '--- src/app.ts:11 ---\n  const value10 = read(10)\n  const value11 = read(11)',
  )
  const whole = await ask('app.ts')
  // Reads the omitted range from the answer instead of fixing it here, so the size of the gap may
  // change. The same range has to come back in the hint on how to ask for the rest.
  const [, left] = /\n {2}… (\d+-\d+)\n/.exec(whole)!
  expect(whole).toMatch(/^--- src\/app\.ts:1 ---\nexport function all[\s\S]*return values\n}\n/)
  expect(whole).toContain(`ask for src/app.ts:${left})`)
  expect(await ask('"CREATE TABLE pets"')).toContain(`${columns.join('\n')}\n);`)
  // Within a name in quotes, `\"` stands for a quote that belongs to the words.
  expect(await ask('"the \\"Api-Key\\" of"')).toContain('or a password.')
  // Only the value of the password gives way to a mark; the harmless setting beside it stays
  // readable.
  expect(await ask('.env.sample')).toMatch(/SHOP_NAME=Pets\nSHOP_PASSWORD=\[secret/)
  expect(await ask('"shop-kit"')).toContain('==10.6.0')
  expect(await ask('Pipfile:2-2')).toBe('--- Pipfile:2 ---\nshop-kit = "*"')
  expect(await ask('open_to')).toContain('$who.may()')
  expect(await ask('src/auth/')).toBe('--- src/auth/: 2 files ---\nguard.ts\nrules/admin.ts')
  expect(placesIn(await ask('"roles"'))).toEqual([
    'src/auth/guard.ts:1',
    'src/auth/rules/admin.ts:1',
    'src/auth/rules/admin.ts:1',
    'tests/guard.test.ts:1',
  ])
})

test('nobody gets a secret, or what lies outside of the folder, whatever they ask for', async () => {
  const outside = project({ 'plan.py': 'class Plan:\n    hidden = "outside"' })
  const root = project({
    '.env': 'DATABASE_PASSWORD=swordfish',
    'config/secrets.yml': 'Plan: swordfish',
    'src/settings.py': 'DATABASES = {\n    "PASSWORD": "swordfish-17",\n}',
    'config/application.yml': 'datasource:\n  password: swordfish',
  })
  // Both links lie inside the root by their path but lead out of it. They can only be made after
  // `project`, which creates `src` for `settings.py`.
  symlinkSync(outside, join(root, 'src/linked'))
  symlinkSync(join(outside, 'plan.py'), join(root, 'src/plan.py'))
  for (const name of [
    '.env',
    '.env:1-2',
    'config/secrets.yml',
    'config/',
    'config/application.yml',
    'config/application.yml:2',
    'datasource',
    'DATABASES',
    'PASSWORD',
    '"swordfish"',
    '"PASSWORD"',
    'Plan',
    '"hidden"',
    'src/plan.py',
    'src/linked/plan.py',
    join(outside, 'plan.py'),
    `../${outside.split('/').at(-1)}/plan.py`,
    '../',
  ]) {
    const answer = await codeByName(root, [name], 'src/app.py')
    // An answer may repeat the question, and some names contain the forbidden words themselves, so
    // the name is taken out first. The second argument of `expect` tells which name failed.
    expect(answer.replaceAll(name, ''), name).not.toMatch(/swordfish|outside/)
  }
})

test('whoever searches for pieces of a secret hears the same as where there is none', async () => {
  // The password contains `kQ` but not `qK`, while `app.py` has both pairs once in capitals. If
  // the password counted as a hit in any way, the two answers would differ.
  const root = project({ 'config/application.yml': 'password: kQzRtVbx', 'src/app.py': 'QK = KQ = 1' })
  const said = async (words: string) =>
    (await codeByName(root, [`"${words}"`], 'src/app.py')).replaceAll(words, '')
  expect(await said('kQ')).toBe(await said('qK'))
})

// Repeated without a line break, these give single lines of up to 800,000 characters, full of
// openings that never close. Patterns that try again from each position become very slow on them.
test.each(['class A ', 'a.', '(', 'A<', ' ', '"', 'A = ', '/* '])(
  'a line of nothing but %j does not keep anybody waiting',
  async (text) => {
    const root = project({
      'a.ts': text.repeat(100_000),
      'b.rs': text.repeat(100_000),
      'c.yaml': text.repeat(100_000),
    })
    // Starts after the files are written, so only the lookup is measured.
    const begun = Date.now()
    // Asks in every form at once: type, member, quoted words, path and `impl`. The last name has
    // 100,001 characters, of which `codeByName` keeps the first 500.
    await codeByName(root, ['A', 'B.a', '"a"', 'a.ts', 'impl A for B', `/${'a'.repeat(100_000)}`], 'a.ts')
    expect(Date.now() - begun).toBeLessThan(5000)
  },
)
