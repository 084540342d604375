/*
 * Runs small made-up projects in several languages through the whole scan and checks which pieces
 * of their code are shown beside an operation, and in which order. `shownOf` writes the given
 * files into a folder of its own, scans it, asks for the source of the first operation and cuts
 * the answer into parts. The tests then compare mostly the headings, `--- path:line ---`, so the
 * line numbers they expect follow from the made-up files: a line added to one of these moves the
 * numbers below it. No state passes from one test to the next.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { scanProject } from '../scan/scan-project'

/** The code that is shown with the first operation of a program: the handler itself, then other parts with their places. */
async function shownOf(files: Record<string, string>, ...open: string[]): Promise<string[]> {
  // A name of its own for each call keeps projects apart, also where one test calls this twice:
  // files of an earlier project would be scanned with the later one.
  const root = mkdtempSync(join(tmpdir(), 'shown-'))
  for (const [path, text] of Object.entries(files)) {
    // Several files may share a folder, and `recursive` makes it no error that the folder exists
    // already.
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), text)
  }
  // The scan reads from the disk, so all files have to be written before it.
  const { project, sourceOf } = await scanProject(root, () => {})
  // Only the first operation counts. Where a project declares several, as the one with `orders/`
  // and `people/`, the expected parts are those of the first. If the scan finds none, taking
  // `undefined` apart throws, and the test fails here.
  const { method, path } = project.operations[0]!
  // The names are those of fields and types that are still open; most tests pass none and so work
  // with an empty set.
  const openParts = { names: new Set(open), isAsked: true, isAnswered: true }
  // The lookahead leaves the heading with the part that it begins. A blank line within code cuts
  // nothing unless `--- ` follows it, so methods with blank lines stay in one part.
  const [first, ...others] = sourceOf(`${method} ${path}`, openParts, 16_000)!.split(/\n\n(?=--- )/)
  // The handler must have a line in its heading, and may have a class, as in `--- CarHandler.cs:2
  // in CarHandler ---`. With the flag `s`, the group takes code of many lines. Without a match,
  // `exec` gives null and this line throws.
  const [, handler] = /^--- \S+:\d+(?: in \w+)? ---\n(.*)$/s.exec(first!)!
  // However little room there is, the handler is shown.
  expect(sourceOf(`${method} ${path}`, openParts, 0)).toContain(handler)
  // The handler goes without its heading, the others keep theirs: tests match the first part
  // against code, and the rest against places.
  return [handler!, ...others]
}

// `Tracker` is not named in `app.ts` at all; it is reached through what `trackersOf` returns.
// `schemas.ts` only passes on what `inner.ts` exports, so the heading has to name `inner.ts`.
test('the types that a handler names are shown, wherever they stand, and what runs before it comes last', async () => {
  const parts = await shownOf({
    'package.json': '{"dependencies":{"express":"1"}}',
    'app.ts': `import express from 'express'
import { trackersOf } from './trackers'
import { bodySchema } from './schemas'
const app = express()
const log = (request, response, next) => { console.log(request.url); next() }
app.use(log)
app.post(
  '/trackers',
  check(bodySchema),
  async (request, response) => {
    response.json(await trackersOf(request.body))
  },
)`,
    'trackers.ts': `import type { Tracker } from './types'
export async function trackersOf(wish): Promise<Tracker[]> { return client.call('trackers', wish) }`,
    'types.ts': 'export interface Tracker {\n  url: string\n}\nexport interface Other { id: number }',
    'schemas.ts': "export * from './inner'",
    'inner.ts': 'export const bodySchema = z.object({\n  name: z.string(),\n})',
  })
  const [first, ...others] = parts
  // The whole statement is the handler, not just the arrow function in it, because the path and
  // `check(bodySchema)` tell something of the operation, too.
  expect(first).toMatch(/^app\.post\([\s\S]*\n\)$/)
  // The second word of a heading is its place. The last one has no line: it holds the statement
  // that puts `log` before the handler, while `app.ts:5` is the function `log` itself.
  expect(others.map((part) => part.split(' ')[1])).toEqual([
    'trackers.ts:2',
    'inner.ts:1',
    'types.ts:1',
    'app.ts:5',
    'app.ts',
  ])
  expect(others.at(-1)).toMatch(/---\napp\.use\(log\)$/)
  // The excerpt has to run on until the bracket of `z.object({` is closed, or the fields of the
  // schema would be missing.
  expect(others[1]).toContain('name: z.string(),\n})')
})

test('of a long function the beginning and the end are shown, after shorter code that is as near', async () => {
  // 800 lines of 37 characters make 29,600, which do not fit into the 16,000 that `shownOf`
  // allows, so something of `find` has to go.
  const work = "  if (wish.more) console.log('more')\n".repeat(800)
  const parts = await shownOf({
    'package.json': '{"dependencies":{"next":"1"}}',
    'app/api/pets/route.ts': `import { wrapped } from '../../../wrapped'
import { find } from '../../../find'
export const GET = wrapped({
  handler: (request) => Response.json(find(request)),
})`,
    'wrapped.ts': `export function wrapped({ handler }) {
  return async (request) => handler(request)
}`,
    'find.ts': `export function find(wish) {\n  const first = wish.first\n${work}  return { found: 1 }\n}`,
  })
  // The handler names both `wrapped` and `find`, so both are equally near; the short one comes
  // first, and the long one gets the room that is left.
  expect(parts.map((part) => part.split('\n')[0])).toEqual([
    'export const GET = wrapped({',
    '--- wrapped.ts:1 ---',
    '--- find.ts:1 ---',
  ])
  // In `find.ts` the repeated lines are 3 to 802 and the `return` stands in 803. The mark must
  // therefore end at 800 or a little later, which shows that the end of the function was kept as
  // well as its beginning.
  expect(parts[2]).toMatch(/wish\.first[\s\S]*\n… \d+-80\d\n[\s\S]*found: 1/)
})

// Neither class of views has a method that answers, so the line that registers `PetViews` stands
// for the handler. In the Java project below, `Trace` is empty: only a class that implements it
// tells what is sent.
test('an operation that a class answers is shown by that class, and by the kinds of things that it sends', async () => {
  const views = await shownOf({
    'requirements.txt': 'djangorestframework',
    'urls.py': `from rest_framework.routers import DefaultRouter
from views import PetViews
router = DefaultRouter()
router.register('pets', PetViews)
urlpatterns = router.urls`,
    'views.py': `from rest_framework import serializers, viewsets
class PetSerializer(serializers.Serializer):
    owner = serializers.SerializerMethodField()
    def get_owner(self, pet):
        return { 'name': pet.owner.name }
class PetViews(viewsets.ReadOnlyModelViewSet):
    serializer_class = PetSerializer`,
  })
  expect(views.map((part) => part.split('\n').at(0))).toEqual([
    "router.register('pets', PetViews)",
    '--- views.py:6 ---',
    '--- views.py:2 ---',
  ])

  const traces = await shownOf({
    'pom.xml': '<project/>',
    'Traces.java': `package shop;
import org.springframework.web.bind.annotation.*;
@RestController
class Traces {
  @GetMapping("/traces")
  public List<Trace> all() { return store.all(); }
}`,
    'Trace.java': 'package shop;\npublic interface Trace {}',
    'Sent.java': `package shop;
public class Sent implements Trace {
  private String topic;
  @JsonProperty("at")
  public long getTime() {
    return time;
  }
${'  void wait() { /* a long time */ }\n'.repeat(60)}}`,
  })
  // The excerpt begins with the annotation above the method, indentation included, since that
  // holds the route.
  expect(traces[0]).toMatch(/^ {2}@GetMapping/)
  // The class around the handler comes after the types that are sent, as it says less about the
  // answer.
  expect(traces.slice(1).map((part) => part.split('\n').at(0))).toEqual([
    '--- Trace.java:2 ---',
    '--- Sent.java:2 ---',
    '--- Traces.java:3 ---',
  ])
  expect(traces[2]).toMatch(/@JsonProperty\("at"\)\n {2}public long getTime\(\) \{\n {4}… 6-67\n\}$/)
})

test('what is left out of a long type has a mark, and code that begins as a comment does stays', async () => {
  // Two such methods have 71 lines each, enough to make the class too long to be shown whole.
  const method = (name: string) => `    def ${name}(self, pet):\n${'        pet.count += 1\n'.repeat(70)}`
  const parts = await shownOf({
    'requirements.txt': 'djangorestframework',
    'urls.py': `from rest_framework.routers import DefaultRouter
from views import PetViews
router = DefaultRouter()
router.register('pets', PetViews)
urlpatterns = router.urls`,
    'views.py': `from rest_framework import serializers, viewsets
class PetSerializer(serializers.ModelSerializer):
    # Those that nobody may change
    names = [
        *fixed_names,
        'name',
    ]
${method('count')}${method('weigh')}    size = serializers.IntegerField()
class PetViews(viewsets.ReadOnlyModelViewSet):
    serializer_class = PetSerializer`,
  })
  expect(parts.find((part) => part.includes('class PetSerializer'))).toContain(
    `class PetSerializer(serializers.ModelSerializer):
4:     names = [
        *fixed_names,
        'name',
    ]
    … 8-149
    size = serializers.IntegerField()`,
  )
})

test('of functions with one name, that of the package is shown; and what a table of routes says of a handler', async () => {
  // Both packages declare the same names and differ only in the text given to `MustGet`, which
  // tells in the result whose function was taken.
  const context = (name: string) => `package ${name}
import "github.com/gin-gonic/gin"
type Kept struct { ${name} string }
func Retrieve(c *gin.Context) *Kept { return FromContext(c) }
func FromContext(c *gin.Context) *Kept { return c.MustGet("${name}").(*Kept) }`
  // The route is not written where it is registered: `main` loops over what `api.All` returns, so
  // path and handler come from the table there.
  const shown = await shownOf({
    'go.mod': 'module shop\nrequire github.com/gin-gonic/gin v1',
    'user/user.go': context('user'),
    'order/order.go': context('order'),
    'order/json.go': 'package order\ntype JSON struct { Text string }',
    'api/handlers.go': `package api
import ("github.com/gin-gonic/gin"; "shop/user")
type Route struct { Path string; Handler gin.HandlerFunc }
func All() []Route {
	return []Route{
		{"/me", wrapped(showMe)},
	}
}
func wrapped(next gin.HandlerFunc) gin.HandlerFunc { return next }
func showMe(c *gin.Context) {
	c.JSON(200, user.Retrieve(c))
}`,
    'main.go': `package main
import ("github.com/gin-gonic/gin"; "shop/api"; "shop/order")
func main() {
	r := gin.New()
	r.Use(func(c *gin.Context) { order.Retrieve(c); c.Next() })
	if isClosed() {
		r.NoRoute(nothing)
	} else {
		for _, route := range api.All() {
			r.GET(route.Path, route.Handler)
		}
	}
}`,
  })
  const text = shown.join('\n')
  // This line of the table is the only place that says `showMe` is wrapped.
  expect(text).toContain('{"/me", wrapped(showMe)},')
  expect(text).toContain('MustGet("user")')
  // The branch with `NoRoute` has nothing to do with this operation. Its content goes, but the
  // braces stay, so that it remains visible that the routes stand in the `else`.
  expect(text).toMatch(/if isClosed\(\) \{\n\s*\} else \{/)
  // `Retrieve` calls `FromContext` without naming a package, which in Go means its own. Coming
  // from `user.Retrieve`, that of `order` would be wrong.
  expect(text).not.toContain('MustGet("order")')
  expect(text, 'what only shares a name with c.JSON').not.toContain('type JSON')
})

test('what handles a message is shown with the handler that sends it', async () => {
  const parts = await shownOf({
    'Cars.csproj': '<Project Sdk="Microsoft.NET.Sdk.Web" />',
    'Program.cs': `var app = WebApplication.CreateBuilder(args).Build();
app.MapGet("/cars/count", (IMediator mediator) => mediator.InvokeAsync<object>(new Messages.CountCars()));
app.Run();`,
    'Messages.cs': 'public record CountCars;',
    'CarHandler.cs': `public class CarHandler {
  public object Handle(CountCars message) => new { Count = 3 };
  public object Handle(SellCar message) => new { IsSold = true };
}`,
  })
  // The comparison is exact, so the other `Handle` in the same class, which takes `SellCar`, must
  // not appear. The type of the parameter decides, not the name of the method.
  expect(parts.slice(1)).toEqual([
    '--- Messages.cs:1 ---\npublic record CountCars;',
    '--- CarHandler.cs:2 in CarHandler ---\n  public object Handle(CountCars message) => new { Count = 3 };',
  ])
})

// The open name `sent_to` has to meet the field `sentTo`, though the two are written differently.
test('what stands beside a field that is open comes before other code that is as near', async () => {
  const parts = await shownOf(
    {
      'package.json': '{"dependencies":{"express":"1"}}',
      'app.ts': `import express from 'express'
import { checked } from './checks'
import type { Order } from './types'
const app = express()
app.get('/orders', async (request, response) => {
  const order: Order = await client.find(checked(request))
  response.json(order)
})`,
      'checks.ts': 'export function checked(request) { return strictly(request) }',
      'types.ts': `export interface Order {
  buyer: Person
  sentTo: Place
}
export interface Person {
  name: string
}
export interface Place {
  street: Street
}
export type Street = string | { name: string }`,
    },
    'sent_to',
    'street',
  )
  // `Place` and `Street` belong to the open fields and come before `checked`, although the handler
  // calls that directly and reaches `Street` only by way of `Order` and `Place`. `Person` belongs
  // to `buyer`, which is not open, and comes last.
  expect(parts.slice(1).map((part) => part.split(' ')[1])).toEqual([
    'types.ts:1',
    'types.ts:8',
    'types.ts:11',
    'checks.ts:1',
    'types.ts:5',
  ])
})

// The chain in the handler has one branch for the answer and one for errors, `mapErr`. What only
// the latter calls, `messageOf`, gets no part.
test('what makes the answer comes first, and what only tells of errors is left out', async () => {
  const parts = await shownOf({
    'package.json': '{"dependencies":{"express":"1"}}',
    'app.ts': `import express from 'express'
import * as Orders from './orders.service'
import { messageOf } from './messages'
import type { Handler } from './types'
const app = express()
const show: Handler<
  { id: string }
> = (request, response) => {
  return Orders.find(request.params.id)
    .andThen((order) => Orders.priced(order))
    .map((order) => response.json(order.asPublic()))
    .mapErr((error) => response.status(500).json(messageOf(error)))
}
app.get('/orders/:id', show)`,
    'orders.service.ts': `export const priced = (
  order: Order,
): Result<
  Order
> => {
  return { ...order, price: 1 }
}
export function find(id: string) {
  return store.read(id)
}`,
    'messages.ts': 'export const messageOf = (error) => new OrderError(error)',
    'types.ts': 'export type Handler<T> = (request: T) => void',
    'order.model.ts': `OrderSchema.methods.asPublic = function () {
  return { id: this.id }
}`,
  })
  // The arrow function begins in the line `> = (request, response) => {`. The excerpt has to go
  // back two lines from there, to where the statement starts, or the type of the request would be
  // lost.
  expect(parts[0]).toMatch(/^const show: Handler</)
  // `asPublic` is called on a value without a declared type, so it is found by its name in
  // `order.model.ts`. Of the service, `find` comes before `priced`, though it stands below it in
  // the file.
  expect(parts.slice(1).map((part) => part.split(' ')[1])).toEqual([
    'app.ts:14',
    'orders.service.ts:8',
    'orders.service.ts:1',
    'order.model.ts:1',
    'types.ts:1',
  ])
  // The return type is spread over lines that close brackets early; the excerpt must not end
  // there, but go on to the end of the body.
  expect(parts[3]).toContain('price: 1 }\n}')
})

test('code is found by its name where nobody tells what it belongs to', async () => {
  const scripts = await shownOf({
    'package.json': '{"dependencies":{"express":"1"}}',
    'app.js': `const app = require('express')()
const { Store, utils } = require('@shop/common')
app.get('/orders', async (request, response) => {
  const orders = await Store.Order.find()
  response.json(utils.clean.order(orders))
})`,
    'common/order.js':
      "const OrderSchema = new Schema({\n  price: Number,\n})\nmodule.exports = model('Order', OrderSchema)",
    'common/utils.js':
      'module.exports = {\n  clean: {\n    order: (order) => {\n      return order\n    },\n  },\n}',
  })
  // `Store.Order` leads to the schema by the name given to `model`, and the statement of the
  // schema is shown, not the export. Of `utils.js` only the member is cut out: `order: (order) =>
  // {` opens a bracket and `},` closes it, so the part ends after three lines.
  expect(scripts.slice(1)).toEqual([
    '--- common/order.js:1 ---\nconst OrderSchema = new Schema({\n  price: Number,\n})',
    '--- common/utils.js:3 ---\n    order: (order) => {\n      return order\n    },',
  ])

  // Each package has its own `wish`, a type that only the body of `Answer` names. With
  // `cars.Answer` registered, the one in `cars` is right.
  const handler = (name: string) => `package ${name}
import "net/http"
type wish struct { Kind string }
func Answer(w http.ResponseWriter, r *http.Request) {
	var one wish
	read(r, &one)
	w.WriteHeader(204)
}`
  const go = await shownOf({
    'go.mod': 'module shop',
    'main.go': `package main
import ("net/http"; "shop/cars")
func main() {
	http.HandleFunc("POST /cars", cars.Answer)
	http.ListenAndServe(":1", nil)
}`,
    'bikes/bikes.go': handler('bikes'),
    'cars/cars.go': handler('cars'),
  })
  expect(go.slice(1)).toContain('--- cars/cars.go:3 ---\ntype wish struct { Kind string }')
})

test.each<[string, Record<string, string>, string[]]>([
  [
    'what a required file gives, not what pages call so',
    {
      'package.json': '{"dependencies":{"express":"1"}}',
      'server/app.js': `const app = require('express')()
const removeOrders = require('./orders/remove')
app.delete('/orders', (request, response) => {
  removeOrders(request, response)
})`,
      'server/orders/remove.js': `const Order = require('../models').order
module.exports = (request, response) => {
  const ids = request.body.ids
  Order.destroy(ids).then((count) => response.send(count))
}`,
      'client/actions.js': 'export function removeOrders(ids) {\n  return fetch(ids)\n}',
    },
    ['server/orders/remove.js:2'],
  ],
  [
    'a class that answers by itself, and what Django is told',
    {
      'requirements.txt': 'django',
      'shop/settings.py': `LANGUAGES = ["de"]
MIDDLEWARE = [
    "shop.SignIn",
]
TEMPLATES = []`,
      'shop/urls.py': `from django.urls import path
from .views import Orders, People
urlpatterns = [
    path("orders/", Orders.as_view()),
    path("people/", People.as_view()),
]`,
      'shop/views.py': `from django.views.generic import TemplateView
class People(TemplateView):
    def get_context_data(self, **kwargs):
        return {"people": 1}
class Orders(TemplateView):
    template_name = "orders.html"
    def get_context_data(self, **kwargs):
        return {"orders": self.request.GET["page"]}`,
    },
    ['shop/settings.py', 'shop/urls.py:4'],
  ],
  [
    'what an interface only declares, and how one type is made of another',
    {
      'Shop.csproj': '<Project Sdk="Microsoft.NET.Sdk.Web" />',
      'Orders.cs': `[ApiController]
public class OrdersController : ControllerBase {
  [HttpGet("/orders")]
  public OrderDto Find() => orders.Find();
  private readonly IOrders orders;
}`,
      'IOrders.cs': 'public interface IOrders {\n  OrderDto Find();\n}',
      'Shelf.cs': `public class Shelf : IOrders {
  public OrderDto Find() {
    return mapper.Map<OrderDto>(db.Orders.First());
  }
}`,
      'Store.cs':
        'public class Store : IOrders {\n  public OrderDto Find() {\n    return new OrderDto();\n  }\n}',
      'OrderDto.cs': 'public class OrderDto { public int Price { get; set; } }',
      'Maps.cs': `public class Maps : Profile {
  public Maps() {
    CreateMap<Order, OrderDto>().ForMember(one => one.Price, to => to.Ignore());
  }
}`,
    },
    [
      'IOrders.cs:1',
      'Maps.cs:3',
      'OrderDto.cs:1',
      'Orders.cs:1',
      'Shelf.cs:2 in Shelf',
      'Store.cs:2 in Store',
    ],
  ],
  [
    'the variables of a package that its code names',
    {
      'go.mod': 'module shop',
      'main.go': `package main
import ("net/http"; "shop/names")
func list(w http.ResponseWriter, r *http.Request) {
	if openPaths.MatchString(r.URL.Path) {
		w.Write([]byte(r.Header.Get(names.Key)))
	}
}
func main() {
	http.HandleFunc("GET /orders", list)
	http.ListenAndServe(":1", nil)
}`,
      'open.go': 'package main\nimport "regexp"\nvar openPaths = regexp.MustCompile("^/health")',
      'names/names.go': 'package names\nconst (\n\tKey = "X-Key"\n)',
    },
    ['main.go:9', 'names/names.go:3', 'open.go:3'],
  ],
  [
    'how a type of Rust is read from a text, where nothing else reads it',
    {
      'Cargo.toml': '[dependencies]\naxum = "0.8"',
      'src/main.rs': `use axum::{extract::Query, routing::get, Router};
struct Size(u8);
impl FromStr for Size {
    fn from_str(text: &str) -> Result<Size, Error> { text.parse().map(Size) }
}
#[derive(Deserialize)]
struct Page(u8);
impl FromStr for Page {
    fn from_str(text: &str) -> Result<Page, Error> { text.parse().map(Page) }
}
#[derive(Deserialize)]
struct Wish {
    #[serde_as(as = "DisplayFromStr")]
    size: Size,
    page: Page,
}
async fn list(Query(wish): Query<Wish>) -> String { String::new() }
#[tokio::main]
async fn main() {
    let app = Router::new().route("/shoes", get(list));
    axum::serve(listener, app).await.unwrap();
}`,
    },
    ['src/main.rs:11', 'src/main.rs:2', 'src/main.rs:20', 'src/main.rs:4', 'src/main.rs:6'],
  ],
  [
    'what a guard is put around, and no code of tests in the place of that guard',
    {
      'go.mod': 'module shop',
      'main.go': `package main
import ("net/http"; "example.com/doors")
type Doors interface {
	RequireRole(role string, next http.HandlerFunc) http.HandlerFunc
}
func list(w http.ResponseWriter, r *http.Request) {
	w.Write([]byte("orders"))
}
func main() {
	var keeper Doors = doors.New()
	http.HandleFunc("GET /orders", keeper.RequireRole("reader", list))
	http.ListenAndServe(":1", nil)
}`,
      'mock/doors.go': `package mock
type DoorsMock struct{}
func (mock *DoorsMock) RequireRole(role string, next http.HandlerFunc) http.HandlerFunc {
	return mock.next
}`,
    },
    ['main.go:11'],
  ],
])('beside a handler stands %s', async (_, files, places) => {
  const [, ...others] = await shownOf(files)
  // These rows test which parts are shown, not their order. Sorting is by text, so
  // `src/main.rs:11` stands before `src/main.rs:2`, and the expected lists have to be written that
  // way.
  expect(others.map((part) => /^--- (.*) ---$/m.exec(part)![1]).toSorted()).toEqual(places)
})

test('of a long class of views, what it chooses to send comes first, with the model of that', async () => {
  // The 200 lines of `send_mails` make the class far too long to be shown whole, so its one
  // telling method has to be picked out of it.
  const [, ...others] = await shownOf(
    {
      'requirements.txt': 'djangorestframework',
      'manage.py': '',
      'shop/settings.py': 'ROOT_URLCONF = "shop.urls"',
      'shop/urls.py': `from rest_framework import routers
from shop.views import Orders
router = routers.DefaultRouter()
router.register("orders", Orders)
urlpatterns = router.urls`,
      'shop/views.py': `from rest_framework import viewsets
from shop import serializers
class Orders(viewsets.ModelViewSet):
    serializer_class = serializers.OrderSerializer
    def get_serializer_class(self) -> type:
        if self.action == "list":
            return serializers.ShortOrderSerializer
        return super().get_serializer_class()
    def send_mails(self):
${'        mail.send("An order is on its way")\n'.repeat(200)}`,
      'shop/serializers.py': `from rest_framework import serializers
from shop.models import Order
class OrderSerializer(serializers.ModelSerializer):
    class Meta:
        model = Order
        fields = "__all__"
class ShortOrderSerializer(serializers.ModelSerializer):
    class Meta:
        model = Order
        fields = ["price"]`,
      'shop/models.py': `from django.db import models
class Order(models.Model):
    price = PriceField()`,
    },
    'price',
    'ShortOrderSerializer',
  )
  // Only the first three places are fixed; other parts may follow. `OrderSerializer` is not among
  // them, since the open name is that of the short one, which `get_serializer_class` chooses for
  // lists.
  expect(others.slice(0, 3).map((part) => part.split(' ')[1])).toEqual([
    'shop/views.py:5',
    'shop/serializers.py:7',
    'shop/models.py:2',
  ])
})

// Patterns that try many ways to match can take time that grows much faster than the text. Each of
// these pieces, repeated 100,000 times, gives up to 400,000 characters of unfinished code, and the
// limit of 5,000 milliseconds at the end makes such slowness fail the test. `%j` keeps blanks and
// line breaks readable in the title.
test.each(['c ', 'if ', ' ', '\n', '(', '.a', 'err', 'a = ', "'a', ", '@', 'a: '])(
  'a text of nothing but %j is read to its end',
  async (text) => {
    const parts = await shownOf({
      'package.json': '{"dependencies":{"express":"1"}}',
      'app.ts': `import express from 'express'
const app = express()
app.get('/', (request, response) => {
  const words = \`
${text.repeat(100_000)}
    \`
  response.json(found(request))
})`,
    })
    // `found` is declared nowhere and the long text must not be taken for code that names
    // something, so only the handler remains.
    expect(parts).toHaveLength(1)
  },
  5_000,
)

test('how a program writes JSON and who may call is shown last, of several programs that of the handler', async () => {
  // The comment with `NOBODY` looks just like a setting, to prove that comments are not read as
  // such.
  const program = (name: string, inclusion: string) => ({
    [`${name}/pom.xml`]: `<project><artifactId>${name}</artifactId></project>`,
    [`${name}/src/main/java/${name}/Web.java`]: `package ${name};
class Web {
  // mapper.setSerializationInclusion(NOBODY)
  ObjectMapper mapper() { return new ObjectMapper().setSerializationInclusion(${inclusion}); }
}`,
    [`${name}/src/main/java/${name}/Security.java`]: `package ${name};
import org.springframework.security.config.annotation.web.builders.HttpSecurity;
class Security {
  private static final String[] OPEN_PATHS = { "/${name}/open" };
  SecurityFilterChain chain(HttpSecurity http) {
    return http.authorizeHttpRequests(all -> all.requestMatchers(OPEN_PATHS).permitAll()).build();
  }
}`,
  })
  // Only `cars` has an operation. `boats` has the same kinds of classes, with other values.
  const parts = await shownOf({
    ...program('boats', 'ALWAYS'),
    ...program('cars', 'NON_NULL'),
    'cars/src/main/java/cars/Cars.java': `package cars;
import org.springframework.web.bind.annotation.*;
@RestController
class Cars {
  @GetMapping("/cars")
  public String all() { return "all"; }
}`,
  })
  // Both headings go without a line. They stand at the very end, so what is specific to the
  // operation comes before these general rules.
  expect(parts.slice(-2).map((part) => part.split('\n')[0])).toEqual([
    '--- cars/src/main/java/cars/Web.java ---',
    '--- cars/src/main/java/cars/Security.java ---',
  ])
  expect(parts.at(-2)).toMatch(/NON_NULL/)
  // The rule names only the constant, so the declaration of `OPEN_PATHS` has to be shown before
  // it; otherwise the paths would be unknown.
  expect(parts.at(-1)).toMatch(/OPEN_PATHS = \{ "\/cars[\s\S]*requestMatchers\(OPEN_PATHS/)
  expect(parts.join()).not.toMatch(/NOBODY|ALWAYS/)
})

test('a filter that all requests meet is shown once', async () => {
  const parts = await shownOf({
    'src/main/java/shop/KeyFilter.java': `package shop;
import jakarta.servlet.*;
class KeyFilter implements Filter {
  // Partners have keys.
  public void doFilter(ServletRequest request, ServletResponse response, FilterChain chain) {
    String key = ((HttpServletRequest) request).getHeader("X-Key");

    // Nobody else comes in.
    if (key == null) ((HttpServletResponse) response).sendError(401);
    else chain.doFilter(request, response);
  }
}`,
    'src/main/java/shop/Cars.java': `package shop;
import org.springframework.web.bind.annotation.*;
@RestController
class Cars {
  @GetMapping("/cars")
  public String all() { return "all"; }
}`,
  })
  // One match proves two things: the filter is shown at all, and it is not repeated. Without any
  // match, `match` gives null and the expectation fails as well.
  expect(parts.join('\n').match(/getHeader/g)).toHaveLength(1)
})

test('who may call is shown from XML, too', async () => {
  const parts = await shownOf({
    'src/main/webapp/WEB-INF/context.xml': `<beans xmlns:security="http://www.springframework.org/schema/security">
  <bean id="cars" class="shop.Cars"/>
  <!-- <security:http pattern="/old"/> -->
  <security:http pattern="/cars/**" use-expressions="true">
    <security:http-basic/>
    <security:intercept-url pattern="/cars/new" access="permitAll"/>
    <security:logout logout-url="/logout"/>
  </security:http>
  <security:http pattern="/ping" security="none"/>
</beans>`,
    'src/main/java/shop/Cars.java': `package shop;
import org.springframework.web.bind.annotation.*;
@RestController
class Cars {
  @GetMapping("/cars")
  public String all() { return "all"; }
}`,
  })
  expect(parts.at(-1)).toBe(`--- src/main/webapp/WEB-INF/context.xml ---
<security:http pattern="/cars/**">
<security:http-basic/>
<security:intercept-url pattern="/cars/new" access="permitAll"/>
</security:http>
<security:http pattern="/ping" security="none"/>`)
})
