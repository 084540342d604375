/*
 * Runs the real grammars over small programs in seven languages and compares each outline with
 * expected lists written as short strings, so that a changed reader shows up as a readable
 * difference. Further tests cover broken or extremely nested code, and which comment belongs to
 * which field. Every test awaits the grammars for its paths first, because the reading itself is
 * synchronous and can't wait for them.
 */
import { expect, test } from 'vitest'
import { prepareFor, readCode, readOutline } from './read-source'

/**
 * Lines count from 1 and columns from 0: in orders.ts, "users.byId 4:21" is the call that stands
 * behind the 21 characters of "  const user = await ". The word "shown" marks a symbol that is
 * visible outside, such as through export in TypeScript or a capital letter in Go. A binding to *
 * means the module as a whole.
 */
const sources: Record<string, { text: string; symbols: string[]; references: string[]; bindings: string[] }> =
  {
    'orders.ts': {
      text: `import { db as database } from './db'
import * as users from './users'
export async function find(id: string) {
  const user = await users.byId(id)
  return database.orders(user)
}
class Basket { add() { return find('1') } }
export const total = 3
`,
      symbols: ['find 3-6 shown', 'Basket 7-7', 'add 7-7', 'total 8-8 shown'],
      references: ['users.byId 4:21', 'database 5:9', 'find 7:30'],
      bindings: ['database = db of ./db', 'users = * of ./users'],
    },
    'orders.py': {
      text: `from .db import orders as store
import users
def find(id):
    return store.get(users.by_id(id))
class Basket:
    def add(self):
        return find(1)
`,
      symbols: ['find 3-4 shown', 'Basket 5-7 shown', 'add 6-7'],
      references: ['store 4:11', 'users.by_id 4:21', 'find 7:15'],
      bindings: ['store = orders of .db', 'users = * of users'],
    },
    'orders.go': {
      text: `package orders
import "shop/users"
type Order struct { ID int }
func Find(id int) Order { return load(users.ByID(id)) }
func load(u users.User) Order { return Order{} }
`,
      symbols: ['Order 3-3 shown', 'Find 4-4 shown', 'load 5-5'],
      references: ['load 4:33', 'users.ByID 4:38', 'Order 5:39'],
      bindings: ['users = * of shop/users'],
    },
    'Orders.java': {
      text: `package shop;
import shop.users.User;
public class Orders {
  public Order find(User user) { return load(user); }
  private Order load(User user) { return null; }
}
`,
      symbols: ['Orders 3-6 shown', 'find 4-4 shown', 'load 5-5'],
      references: ['User 4:20', 'load 4:40'],
      bindings: ['User = User of shop.users'],
    },
    'Orders.cs': {
      text: `using Shop.Users;
namespace Shop;
public class Orders {
  public Order Find(int id) => Load(id);
  Order Load(int id) => null;
}
`,
      symbols: ['Orders 3-6 shown', 'Find 4-4 shown', 'Load 5-5'],
      references: ['Load 4:31'],
      bindings: [],
    },
    'orders.rs': {
      text: `use crate::users::{self, User};
pub fn find(id: u32) -> Order { load(users::by_id(id)) }
fn load(user: User) -> Order { todo!() }
`,
      symbols: ['find 2-2 shown', 'load 3-3'],
      references: ['load 2:32', 'User 3:14'],
      bindings: ['users = users of crate', 'User = User of crate::users'],
    },
    'Orders.php': {
      text: `<?php
namespace Shop;
use Shop\\Users\\User;
class Orders {
  public function find(User $user) { return $this->load($user); }
  private function load($user) {}
}
`,
      symbols: ['Orders 4-7 shown', 'find 5-5 shown', 'load 6-6'],
      references: ['User 5:23'],
      bindings: ['User = User of Shop\\Users'],
    },
  }

test.each(Object.keys(sources))('what %s defines, and what it uses from where', async (path) => {
  await prepareFor([path])
  const { text, symbols, references, bindings } = sources[path]!
  const outline = readOutline(path, text)!
  expect(
    outline.symbols.map(
      ({ name, line, endLine, exported }) => `${name} ${line}-${endLine}${exported ? ' shown' : ''}`,
    ),
  ).toEqual(symbols)
  const found = outline.references.map(({ name, line, column }) => `${name} ${line}:${column}`)
  // More references than the listed ones may be found, but symbols and bindings must match in full
  // and in order. So the empty list of Orders.cs demands that a using of a whole namespace binds
  // no name.
  expect(found).toEqual(expect.arrayContaining(references))
  expect(
    outline.bindings.map(({ local, imported, specifier }) => `${local} = ${imported} of ${specifier}`),
  ).toEqual(bindings)
})

test('broken code still shows what stands around the break', async () => {
  await prepareFor(['a.ts'])
  // The error stands between two sound functions: a shows that nothing before it is lost, and b
  // that reading goes on behind it.
  const outline = readOutline('a.ts', 'export function a() {}\nconst = = ;\nexport function b() {}\n')!
  expect(outline.symbols.map(({ name }) => name)).toEqual(['a', 'b'])
  // Deeper than any person writes: it must neither end the stack nor take for ever.
  expect(readOutline('a.ts', `x = ${'['.repeat(20_000)}`)).toBeDefined()
})

test('a comment documents the field that it stands above, or behind in the same line', async () => {
  await prepareFor(['order.go'])
  // The comment behind ID is also the nearest one above Name, and must not be taken for it. The
  // one below Sum belongs to Total, so Sum has none.
  const text = `package shop
type Order struct {
	ID int // its number
	Name string // as people see it
	Sum int
	// of all orders
	Total int
	Day string /* when */
}
`
  // If the first statement were not a type, the list of fields would be empty and the comparison
  // would fail with a plain difference.
  const [order] = readCode('order.go', text)!.body
  const fields = order?.is === 'type' ? order.code.fields : []
  expect(fields.map(({ doc }) => doc)).toEqual([
    'its number',
    'as people see it',
    undefined,
    'of all orders',
    'when',
  ])
})
