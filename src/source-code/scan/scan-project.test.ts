/*
 * Scans small projects from end to end and compares what `scanProject` finds with what is wanted.
 * Most tests lay their project out in a new temporary folder first. Its files come either from the
 * texts in `fixtures`, `projects` and `programs`, which `unpack` splits into source files and a
 * written answer, or from strings within the test. Depending on the test, the result is compared
 * as a whole OpenAPI document, as a line for each operation, or only by its paths, security, gaps,
 * servers or findings. The scanned code is merely written as text, so it may name helpers that are
 * defined nowhere.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { load } from 'js-yaml'
import { expect, test } from 'vitest'
import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { buildDocument } from '../../codescan/model/build-document'
import { frameworkIds } from '../../codescan/model/frameworks'
import type { ScanOperation } from '../../codescan/model/records'
import { listOperations } from '../../openapi/path-item'
import { validateOpenApiDocument } from '../../openapi/validate/validate-document'
import { frameworksIn } from '../frameworks/frameworks'
import { brief } from '../test/brief'
import { scanProject } from './scan-project'

/**
 * Each text here holds a project together with a block called `document`, the whole answer in
 * YAML.
 */
const fixtures = join(import.meta.dirname, 'fixtures')

/**
 * Finds the fenced blocks whose opening line has a language, a space and a path. The first group
 * is the path, the second the content with its last line break. A block without a path is passed
 * over. Fences count only at the start of a line (flag `m`), `s` lets the content run over several
 * lines, and the lazy `.*?` ends at the first bare fence, so no file in such a text can have a
 * line of just three backticks. The result is an iterator, which can be walked only once.
 */
const filesIn = (project: string) =>
  readFileSync(project, 'utf8').matchAll(/^```\w+ (\S[^\n]*)\n(.*?)^```$/gms)

/** The files of a project as they stand in a text, and what `answer` names there: what somebody found by reading. */
function unpack(file: string, answer: string): { root: string; wanted: string } {
  // `mkdtempSync` adds random characters to the prefix, so each call gets a fresh folder and no
  // test sees the files of another.
  const root = mkdtempSync(join(tmpdir(), 'scan-'))
  // Stays empty if no block bears the name in `answer`: nothing fails here then, and it is the
  // caller that has nothing to compare with. If two blocks bear it, the last one counts.
  let wanted = ''
  for (const [, path, content] of filesIn(file)) {
    // The answer isn't written to the disk, or the scan could read it as a part of the project.
    if (path === answer) wanted = content!
    else {
      // A path such as `src/main/App.java` needs its folders first. With `recursive`, those that
      // an earlier file has made are no error.
      mkdirSync(dirname(join(root, path!)), { recursive: true })
      writeFileSync(join(root, path!), content!)
    }
  }
  return { root, wanted }
}

/** What every document says in its own words is left out, as well as what is usual. */
function plain(operation: JsonObject, wanted: unknown): JsonObject {
  // The id, the tags and, further down, the description of each answer are taken off, so that a
  // written document needn't guess their words. `summary` is held apart, because whether it counts
  // depends on `wanted`.
  const { operationId: _, tags: __, summary, responses, ...rest } = operation
  const answers = Object.entries(recordOf(responses)).map(([status, response]) => {
    const { description: ___, ...answer } = recordOf(response)
    return [status, answer]
  })
  // A summary is compared only where the written operation has one; otherwise whatever the scan
  // found is ignored. If the document lacks the operation altogether, `wanted` is no record, and
  // spreading `false` adds nothing. The operation itself stays in the result, so the comparison
  // still fails on it.
  return {
    ...rest,
    ...(isRecord(wanted) && 'summary' in wanted && { summary }),
    responses: Object.fromEntries(answers),
  }
}

/**
 * Brings a value into a form in which two documents that mean the same are equal: `required:
 * false` and `default` go, lists of required names are sorted, and parameters stand in a fixed
 * order. Both sides of a comparison have to pass through it, or the order alone could make them
 * differ. Lists and records are walked to the bottom; anything else is returned as it is.
 */
const withoutUsual = (value: unknown): unknown => {
  if (Array.isArray(value)) return value.map(withoutUsual)
  if (!isRecord(value)) return value
  if (Array.isArray(value.parameters)) {
    // The key is the place followed by the name: `pathid` comes before `querypage`. The list is
    // copied first, since `sort` would change the document that is being compared.
    const inOrder = [...value.parameters].sort((one, other) =>
      one.in + one.name < other.in + other.name ? -1 : 1,
    )
    // The record goes through the function again with `parameters` undefined, which is no list, so
    // this branch isn't entered a second time; with the list still in it, the calls would never
    // end. The key survives that round as undefined and is then overwritten by the sorted list.
    return {
      ...(withoutUsual({ ...value, parameters: undefined }) as JsonObject),
      parameters: inOrder.map(withoutUsual),
    }
  }
  // `required` has two meanings: for a parameter or a body it is a flag, and `false` says the same
  // as leaving it out; in a schema it is a list of names, which stays. `default` is dropped by its
  // name alone, so an answer under the status `default` vanishes from both sides just like the
  // default value of a schema.
  const entries = Object.entries(value).filter(
    ([name, one]) => !(name === 'required' && one === false) && name !== 'default',
  )
  // Only lists of required names lose their order. Others, such as `enum` or `oneOf`, keep theirs,
  // so a different order there fails the test.
  return Object.fromEntries(
    entries.map(([name, one]) => [
      name,
      name === 'required' && Array.isArray(one) ? [...one].sort() : withoutUsual(one),
    ]),
  )
}

// A new text in the folder becomes a case by lying there. Besides `paths` and `components`, its
// document may have the keys `gaps` and `unresolved`, which OpenAPI doesn't know: they are
// compared with the scanned project and not with the document that is built of it.
test.each(readdirSync(fixtures))('the document of %s is the one that a person wrote', async (name) => {
  const { root, wanted: written } = unpack(join(fixtures, name), 'document')
  const wanted = load(written) as JsonObject
  const { project } = await scanProject(root, () => {})
  const document = buildDocument(project)
  // The comparisons below leave some things out, such as ids and descriptions, so they couldn't
  // show that the document as a whole breaks a rule of OpenAPI. That is why it is validated by
  // itself.
  expect((await validateOpenApiDocument(document)).errors).toEqual([])
  const found: JsonObject = {}
  for (const [path, item] of Object.entries(document.paths ?? {})) {
    for (const [method, operation] of listOperations(item)) {
      // The written operation at the same address, or undefined. It is only asked whether it has a
      // summary; the real comparison follows once all operations are collected.
      const same = recordOf(recordOf(wanted.paths)[path])[method]
      // What the path has so far is spread first. Without that, the POST of a path would replace
      // its GET, and only the last method of each path would be compared.
      found[path] = { ...recordOf(found[path]), [method]: withoutUsual(plain(operation, same)) }
    }
  }
  expect(found).toEqual(withoutUsual(wanted.paths))
  // Schemas that are missing count as none on either side, so a written document without
  // `components` demands that the scan finds no shared schema.
  expect(withoutUsual(document.components?.schemas ?? {})).toEqual(
    withoutUsual(recordOf(wanted.components).schemas ?? {}),
  )
  // Gives a record such as `GET /cars` with the list of its gaps. Operations without gaps aren't
  // in it, so a written document that has no `gaps` states that everything could be read. A gap
  // that nobody wrote down fails the test just as a missing one does, and so does another order
  // within a list.
  const gaps = project.operations.filter((one) => one.gaps.length > 0)
  expect(Object.fromEntries(gaps.map((one) => [`${one.method} ${one.path}`, one.gaps]))).toEqual(
    wanted.gaps ?? {},
  )
  // Each finding becomes its reason, file and line in one text, in the order in which the scan
  // reports them. A finding without an origin would read `undefined:undefined`.
  expect(project.unresolved.map(({ reason, origin }) => `${reason} ${origin?.file}:${origin?.line}`)).toEqual(
    wanted.unresolved ?? [],
  )
})

/**
 * The answer in each of these texts is a block called `operations`, with one line for each
 * operation as `brief` words it.
 */
const projects = join(import.meta.dirname, 'projects')

// Their authors had only read what the frameworks' own pages teach.
test.each(readdirSync(projects))('each operation of %s says what its code does', async (name) => {
  const { root, wanted } = unpack(join(projects, name), 'operations')
  const { project } = await scanProject(root, () => {})
  // The lines are compared in the order in which `brief` gives them, unlike those of `programs`
  // further down, which are sorted. `trim` takes off the line break before the closing fence,
  // which would otherwise count as an empty last line.
  expect(brief(project)).toEqual(wanted.trim().split('\n'))
})

// Looks at media types alone, for some of the projects that the test above reads as well. Each row
// names a text and the type that is wanted for some of its paths. They are cases where an address
// alone wouldn't tell: `/beds` sends a page, `/beds.csv` a table, and `/free` one JSON value for
// each line.
test.each([
  [
    'actix-pages.md',
    {
      '/beds': 'text/html',
      '/beds.csv': 'text/csv',
      '/free': 'application/x-ndjson',
      '/free.csv': 'text/csv',
      '/login': 'text/html',
    },
  ],
  [
    'aspnet-promises.md',
    {
      '/books/title': 'text/plain',
      '/books/quoted': 'application/json',
      '/books/plain': 'application/json',
      '/books/told': 'application/json',
    },
  ],
  [
    'spring-written-answers.md',
    {
      '/list': 'text/csv',
      '/map': 'image/webp',
      '/picture': 'image/png',
      '/price': 'application/json',
      '/report': 'application/pdf',
    },
  ],
  ['tsoa.md', { '/pots': 'application/json', '/pots/all.csv': 'text/csv', '/pots/{id}': 'application/json' }],
])('the answers in %s have the media types that their code says', async (name, wanted) => {
  // The written answer of the text isn't needed here, as the table holds what is wanted.
  const { root } = unpack(join(projects, name), 'operations')
  const { project } = await scanProject(root, () => {})
  // Only the first answer of an operation and the first media type of that answer count. An
  // operation whose first answer has no content gives no pair. Pairs with the same path overwrite
  // each other when the record is made, so of a GET and a POST at one address the later one is
  // compared.
  const sent = project.operations.flatMap(({ path, responses: [first] }) =>
    first?.content ? [[path, first.content[0]?.mediaType]] : [],
  )
  // `toMatchObject` lets the project have paths that the row doesn't name.
  expect(Object.fromEntries(sent)).toMatchObject(wanted)
})

/**
 * For these, the answer lists only the method, the path and whether there is a body, so they test
 * which operations are found rather than what each of them says.
 */
const programs = join(import.meta.dirname, 'programs')

test.each(readdirSync(programs))('the operations of %s are found, and no others', async (name) => {
  const { root, wanted } = unpack(join(programs, name), 'operations')
  const { project } = await scanProject(root, () => {})
  const found = project.operations.map(({ method, path, requestBody, gaps }) => {
    // A body counts only where it was read as a whole. If one of the gaps begins with `body`, the
    // words are left off, and the answer has to have just the method and the path, such as `POST
    // /cars`. An operation that takes no body looks the same.
    const isWhole = requestBody && !gaps.some((gap) => gap.startsWith('body'))
    return `${method} ${path}${isWhole ? ' with a body' : ''}`
  })
  // Sorting both sides makes the order irrelevant, but not the number: an operation that is found
  // twice gives two equal lines and fails the test.
  expect(found.sort()).toEqual(wanted.trim().split('\n').sort())
})

// Keeps the list of frameworks and the texts together: whoever adds an id has to add a text whose
// name begins with it, and at least one block in such a text has to be recognised as that
// framework.
test.each(frameworkIds)('there is a project of %s, and its files are recognised', (id) => {
  // The beginning of the name is enough, so an id `spring` would take in `spring-modules.md` as
  // well as `spring-gradle.md`. It also means that an id which begins another one shares the texts
  // of the longer one. All three folders count alike.
  const all = [fixtures, projects, programs].flatMap((folder) =>
    readdirSync(folder).flatMap((name) => (name.startsWith(id) ? join(folder, name) : [])),
  )
  expect(all, `No project's name begins with ${id}`).not.toEqual([])
  // `flatMap` flattens lists but no iterators, so what `filesIn` gives is spread into a list
  // first; a list can also be searched again for the check below.
  const files = all.flatMap((project) => [...filesIn(project)])
  const isFound = files.some(([, path, text]) => frameworksIn(path!, text!).includes(id))
  // A bare `false` would say nothing of the cause, so the message names the two places where
  // recognition is decided.
  expect(
    isFound,
    `No file was recognised as ${id}: look at its language, and at \`uses\` or \`places\``,
  ).toBe(true)
})

// Scans one folder of a larger program as if it were the whole project. A row names the text, the
// folder and the paths that have to come out. Modules beside the folder are read too where it is
// built with them, so what they add to its addresses is known. What belongs to other programs
// beside it must not turn up.
test.each([
  ['spring-modules.md', 'start', ['/shop/users']],
  // Its own address is said by the one that starts it.
  ['spring-modules.md', 'web', ['/shop/users']],
  ['spring-gradle.md', 'web', ['/shop/cars']],
  ['aspnet-projects.md', 'src/Shop.Web', ['/api/cars', '/api/ping']],
  ['axum-workspace.md', 'crates/server', ['/cars']],
  ['express-workspace.md', 'apps/api', ['/v1/cars']],
])('of %s, %s alone has what others beside it hold for it, and no more', async (name, part, wanted) => {
  const { root } = unpack(join(programs, name), 'operations')
  // The whole text was unpacked, but the scan gets only the folder of one part. Whatever it needs
  // from beside that folder, it has to find by itself.
  const { project } = await scanProject(join(root, part), () => {})
  // The full list is compared, so a path too many fails just as a missing one does. The rows have
  // to be in sorted order for this.
  expect(project.operations.map(({ path }) => path).sort()).toEqual(wanted)
})

// The counterpart of the row for `src/Shop.Web` above, which finds `/api/cars` and `/api/ping`.
// Once the solution file is gone, it is only the project itself that names its neighbours, and
// this must not be enough to read them. So `/api/ping` is missing, and the name `Api` stays open
// in the path of the other route.
test('what lies beside a project on the disk is not read because the project names it', async () => {
  const { root } = unpack(join(programs, 'aspnet-projects.md'), 'operations')
  rmSync(join(root, 'Shop.sln'))
  const { project } = await scanProject(join(root, 'src/Shop.Web'), () => {})
  // `{Api}` shows that the value was unknown and wasn't guessed. The route itself is still found,
  // as it stands within the scanned folder.
  expect(project.operations.map(({ path }) => path)).toEqual(['/{Api}/cars'])
})

// With an `__init__.py` at its top, the scanned folder is a package itself, and `main.py` imports
// from it as `shop.server.routes.users`. No folder `shop` is to be seen, so the import leads to
// `routes/users.py` only if the scan matches `server` with the name of its own root.
test('a folder within a package knows itself by the name that it has there', async () => {
  // The temporary folder has a random name, which no import could mention. The fixed name `server`
  // below it has to be the same as in the import of `main.py`.
  const root = join(mkdtempSync(join(tmpdir(), 'scan-')), 'server')
  const files = {
    '__init__.py': '',
    'main.py':
      'from fastapi import FastAPI\nfrom shop.server.routes.users import router\napp = FastAPI()\napp.include_router(router, prefix="/api")',
    'routes/users.py':
      'from fastapi import APIRouter\nrouter = APIRouter(prefix="/users")\n@router.get("/")\ndef all(): return []',
  }
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), text)
  }
  const { project } = await scanProject(root, () => {})
  // The address has three parts: `/api` from `include_router`, `/users` from the router and `/`
  // from the decorator. If the import weren't resolved, the prefix `/api` couldn't get to the
  // route.
  expect(project.operations.map(({ method, path }) => `${method} ${path}`)).toEqual(['GET /api/users/'])
})

/**
 * Puts a piece of code in the middle of a small Express program. The route `/last` is added after
 * it, so a scan that finds `/last` has got past the piece.
 */
const express = (code: string) =>
  `import express from 'express'\nconst app = express()\n${code}\napp.get('/last', (req, res) => res.json({ ok: true }))`

// Each has ended a scan, or kept it busy for ever.
test.each([
  [
    'a generic function with a parameter of no type',
    'app.ts',
    express('function pick<T>(value, fallback?: T) { return value ?? fallback }\npick(1, 2)'),
  ],
  [
    'a value that doubles with each way through the program',
    'app.ts',
    express(`
      const parts = [${'a => a, '.repeat(40)}]
      const all = parts.reduce((sum, part) => flag ? sum.concat(part) : part(sum) ?? [...sum, part(sum)], [[]])
      app.use((req, res, next) => { ${'all.map(all.reduce((a, b) => a.concat(b, a)));'.repeat(8)} next() })`),
  ],
  [
    'files that pass on what others pass on',
    'src/main.rs',
    `${Array.from({ length: 14 }, (_, at) => `mod m${at} { pub use super::*; ${Array.from({ length: 14 }, (_, to) => `pub use crate::m${to}::*;`).join(' ')} }`).join('\n')}
use m0::*;
#[get("/last")] fn last() -> Missing { lost() }
#[launch] fn rocket() -> _ { rocket::build().mount("/", routes![last]) }`,
  ],
  [
    'a long word in a comment',
    'routes/web.php',
    `<?php
use Illuminate\\Support\\Facades\\Route;
class Sender {
    /** @param App\\Models\\${'EnvironmentVariable'.repeat(20)} $first @var ${'<'.repeat(2000)} */
    public function send($first, $other) { return $first; }
}
Route::get('/last', fn () => ['ok' => true]);`,
  ],
  [
    'an import of data whose name looks like a folder of tests',
    'src/app.ts',
    express("import cases from './test/cases.json'\nimport other from './app.ts/test/x'"),
  ],
])('%s keeps no scan from its end', async (_, path, code) => {
  // Several rows grow quickly if each way through them is followed. Forty parts, each of which
  // goes one of two ways, make 2 to the power of 40 ways, about a trillion. Fourteen modules that
  // each pass on all fourteen, themselves included, form circles without an end. The row of PHP
  // has a word of 380 letters and 2000 opening brackets, on which a careless pattern would try out
  // far too many splits.
  const root = mkdtempSync(join(tmpdir(), 'scan-'))
  mkdirSync(dirname(join(root, path)), { recursive: true })
  writeFileSync(join(root, path), code)
  // One row imports `./test/cases.json`, so a folder `test` with that file is put beside the code.
  // The other rows get it too, though nothing in them asks for it.
  mkdirSync(join(dirname(join(root, path)), 'test'))
  writeFileSync(join(dirname(join(root, path)), 'test/cases.json'), '[]')
  const { project } = await scanProject(root, () => {})
  // The route `/last` is in each row, and it is the only one. Finding exactly this path shows that
  // the scan came to its end and still knew the program afterwards.
  expect(project.operations.map((one) => one.path)).toEqual(['/last'])
})

/**
 * Rules in the form of Symfony's security settings, where the first pattern that matches an
 * address decides. `/open` matches the first one and is public; `/alerts` doesn't, falls through
 * to `^/` and needs `ROLE_USER`. The test below writes them into each of its projects, though only
 * the row with a Symfony controller depends on them.
 */
const access = `
security:
  access_control:
    - { path: ^/(open|login), roles: PUBLIC_ACCESS }
    - { path: ^/, roles: ROLE_USER }`

/**
 * Loads `routes/staff.php` inside a group with the middleware `auth`. The row that has this file
 * says nothing of signing in at `/alerts`, so that route is closed only if the scan follows the
 * loading from here. Its `/open` takes `auth` off again by `withoutMiddleware`.
 */
const provider = `<?php
Route::middleware('auth')->group(function () {
    Route::middleware('web')->group(base_path('routes/staff.php'));
});`

// Who may ask is said far from the route.
test.each([
  [
    'a class above that of the handlers',
    'app.py',
    `
from flask import Flask
from flask_login import login_required
from flask_restful import Api, Resource
app = Flask(__name__)
api = Api(app)
class Closed(Resource):
    decorators = [login_required]
class Alerts(Closed):
    def get(self): return {}
class Ping(Resource):
    def get(self): return {}
api.add_resource(Alerts, '/alerts')
api.add_resource(Ping, '/open')`,
  ],
  [
    'a decorator of all methods of a class',
    'urls.py',
    `
from django.contrib.auth.decorators import login_required
from django.http import JsonResponse
from django.urls import path
from django.utils.decorators import method_decorator
from django.views import View
@method_decorator(login_required, name="dispatch")
class Alerts(View):
    def get(self, request): return JsonResponse({})
class Ping(View):
    def get(self, request): return JsonResponse({})
urlpatterns = [path("alerts", Alerts.as_view()), path("open", Ping.as_view())]`,
  ],
  [
    'what the program says of all endpoints',
    'Program.cs',
    `
var builder = WebApplication.CreateBuilder(args);
builder.Services.AddAuthorization(options => { options.FallbackPolicy = new AuthorizationPolicyBuilder().RequireAuthenticatedUser().Build(); });
var app = builder.Build();
app.MapGet("/alerts", () => "a");
app.MapGet("/open", () => "a").AllowAnonymous();
app.Run();`,
  ],
  [
    'what the settings say of whole parts',
    'Controller.php',
    `<?php
namespace App\\Controller;
use Symfony\\Component\\Routing\\Attribute\\Route;
class Controller {
    #[Route('/alerts', methods: ['GET'])] public function alerts() { return $this->json([]); }
    #[Route('/open', methods: ['GET'])] public function open() { return $this->json([]); }
}`,
  ],
  [
    'a function that the handler calls',
    'main.go',
    `
package main
import "github.com/gin-gonic/gin"
func find(c *gin.Context) string {
	if sessionOf(c.GetHeader("X-Session")) == nil { c.AbortWithStatus(403) }
	return "a"
}
func main() {
	r := gin.Default()
	r.GET("/alerts", func(c *gin.Context) { c.JSON(200, find(c)) })
	r.GET("/open", func(c *gin.Context) { c.JSON(200, "a") })
	r.POST("/closed", isAuthenticated, func(c *gin.Context) { c.JSON(200, "a") })
	r.Run()
}`,
  ],
  [
    'a mark of a handler that its router wraps',
    'main.py',
    `
from starlette.applications import Starlette
from starlette.authentication import requires
from starlette.responses import JSONResponse
app = Starlette()
def get(path):
    def decorator(func):
        async def wrapper(request):
            return await func(request=request)
        app.add_route(path=path, endpoint=wrapper, methods=["GET"])
        return func
    return decorator
@get("/alerts")
@requires("edit")
async def alerts(request): return JSONResponse({})
@get("/open")
async def free(request): return JSONResponse({})
@get("/closed")
async def closed(request): return JSONResponse(find(request.headers["Authorization"]))
@get("/status")
@requires("edit")
async def status(request): return JSONResponse({})`,
  ],
  [
    'what stands above a view, whatever its address sounds like',
    'shop/urls.py',
    `
from django.contrib.auth.decorators import login_required
from django.http import HttpResponse, HttpResponseForbidden
from django.urls import path
@login_required
def verify(request): return HttpResponse("a")
def metrics(request):
    if request.headers.get("X-Key") != settings.KEY: return HttpResponseForbidden()
    return HttpResponse("a")
def free(request): return HttpResponse("a")
urlpatterns = [path("alerts", verify), path("verify", verify), path("metrics", metrics), path("open", free)]`,
  ],
  [
    'somebody whom the handler is given',
    'main.rs',
    `
use axum::{routing::get, Router};
async fn alerts(_admin: AdminRole) -> &'static str { "a" }
async fn open() -> &'static str { "a" }
async fn closed(TypedHeader(token): TypedHeader<Authorization<Bearer>>) -> &'static str { "a" }
#[tokio::main] async fn main() {
    let app = Router::new().route("/alerts", get(alerts)).route("/open", get(open)).route("/closed", get(closed));
    axum::serve(listener, app).await.unwrap();
}`,
  ],
  [
    'an attribute that builds on another one',
    'Controllers.cs',
    `
using Microsoft.AspNetCore.Authentication;
using Microsoft.AspNetCore.Authorization;
using Microsoft.AspNetCore.Mvc;
public class StaffAttribute : AuthorizeAttribute { public StaffAttribute() { Roles = "Staff"; } }
[ApiController] public class AlertsController : ControllerBase {
  [Staff] [HttpGet("/alerts")] public string Alerts() => "a";
  [HttpGet("/closed")] public IActionResult Closed() { if (IsGuest()) return Challenge(); return Ok("a"); }
  [HttpGet("/open")] public string Open() => "a";
}`,
  ],
  [
    'a chain of handlers',
    'main.go',
    `
package main
import ("net/http"; "github.com/gorilla/mux"; "github.com/justinas/alice")
func signed(next http.Handler) http.Handler {
	return http.HandlerFunc(func(w http.ResponseWriter, r *http.Request) {
		if r.Header.Get("Token") == "" { http.Error(w, "", 401); return }
		next.ServeHTTP(w, r)
	})
}
func mine(w http.ResponseWriter, r *http.Request) {
	if r.Header.Get("Authorization") != "Bearer a" { http.Error(w, "", 401) }
}
func list(w http.ResponseWriter, r *http.Request) { w.Write(nil) }
func main() {
	r := mux.NewRouter()
	chain := alice.New()
	chain = chain.Append(signed)
	r.Handle("/alerts", chain.ThenFunc(list)).Methods("GET")
	r.HandleFunc("/open", list).Methods("GET")
	r.HandleFunc("/closed", mine).Methods("GET")
	http.ListenAndServe(":1", r)
}`,
  ],
  [
    "an annotation of the program's own above a class",
    'Alerts.java',
    `
import io.micronaut.http.annotation.*;
@ShopSecured(role = Role.STAFF) @Controller class Alerts {
  @Get("/alerts") String all() { return "a"; }
  @AllowAnonymous @Get("/open") String open() { return "a"; }
}`,
  ],
  [
    'a filter that is named by its type',
    'Controllers.cs',
    `
using Microsoft.AspNetCore.Authentication;
using Microsoft.AspNetCore.Mvc;
public class StaffAttribute : ActionFilterAttribute {
  public override void OnActionExecuting(ActionExecutingContext context) { context.HttpContext.Response.StatusCode = 403; }
}
[ApiController] public class AlertsController : ControllerBase {
  [TypeFilter(typeof(StaffAttribute))] [HttpGet("/alerts")] public string Alerts() => "a";
  [HttpGet("/open")] public string Open() => "a";
}`,
  ],
  [
    'a filter that is another one with its role',
    'Controllers.cs',
    `
using Microsoft.AspNetCore.Authentication;
using Microsoft.AspNetCore.Mvc;
public class RoleAttribute(Role role) : Attribute, IAuthorizationFilter {
  public void OnAuthorization(AuthorizationFilterContext context) {
    if (context.HttpContext.RoleOf() < role) context.Result = new StatusCodeResult(StatusCodes.Status401Unauthorized);
  }
}
public class StaffAttribute() : RoleAttribute(Role.Staff);
[ApiController] public class AlertsController : ControllerBase {
  [Staff] [HttpGet("/alerts")] public string Alerts() => "a";
  [HttpGet("/open")] public string Open() => "a";
}`,
  ],
  [
    'a resource that asks by itself who is there',
    'Alerts.java',
    `
import jakarta.ws.rs.*;
@Path("/") public class Alerts {
  @GET @Path("alerts") public String all(@Context SecurityContext who) {
    if (!who.isUserInRole("staff")) throw new ForbiddenException();
    return "a";
  }
  @GET @Path("open") public String open(@Context SecurityContext who) { return who.isUserInRole("staff") ? "a" : "b"; }
}`,
  ],
  [
    'a module that says it of all its endpoints',
    'Program.cs',
    `
var app = WebApplication.CreateBuilder(args).Build();
app.MapCarter();
app.MapGet("/open", () => 1);
app.Run();
public class Alerts : CarterModule {
  public Alerts() : base("/alerts") { RequireAuthorization(); }
  public override void AddRoutes(IEndpointRouteBuilder app) => app.MapGet("", () => 1);
}`,
  ],
  [
    "a guard within a decorator of the program's own",
    'alerts.ts',
    `
import { applyDecorators, CanActivate, Controller, Get, UnauthorizedException, UseGuards } from '@nestjs/common'
class StaffGuard implements CanActivate {
  canActivate(context) {
    if (!context.switchToHttp().getRequest().headers.authorization?.startsWith('Bearer ')) throw new UnauthorizedException()
    return true
  }
}
const ForStaff = (path: string) => applyDecorators(Controller(path), UseGuards(StaffGuard))
@ForStaff('alerts') export class Alerts { @Get() all() { return [] } }
@Controller('open') export class Open { @Get() all() { return [] } }`,
  ],
  [
    'a chain that a bean is given',
    'Shop.java',
    `
import org.springframework.web.bind.annotation.*;
@Configuration class Config {
  @Bean public ShiroFilterFactoryBean filter() {
    ShiroFilterFactoryBean bean = new ShiroFilterFactoryBean();
    Map<String, String> chain = new LinkedHashMap<String, String>();
    chain.put("/open", "anon");
    chain.put("/**", "authc");
    bean.setFilterChainDefinitionMap(chain);
    return bean;
  }
}
@RestController class Shop {
  @GetMapping("/alerts") String all() { return "a"; }
  @GetMapping("/open") String open() { return "a"; }
}`,
  ],
  [
    'the rules of a chain that is meant for it',
    'Shop.java',
    `
import org.springframework.web.bind.annotation.*;
@Configuration class Config {
  static String base = "/";
  static void setBase(String base) { Config.base = base; }
  @Bean WebSecurityCustomizer ignored() { return web -> web.ignoring().requestMatchers(new AntPathRequestMatcher(base + "/**/open")); }
  @Bean SecurityFilterChain pages(HttpSecurity http) { return http.securityMatcher("/pages/**").authorizeHttpRequests(all -> all.anyRequest().permitAll()).build(); }
  @Bean SecurityFilterChain rest(HttpSecurity http) { return http.authorizeHttpRequests(all -> all.requestMatchers("/pages/**", "/open/**").permitAll().anyRequest().authenticated()).build(); }
}
@RestController class Shop {
  Store store;
  @GetMapping("/alerts") String all() { return store.all(); }
  @GetMapping("/pages/one") String page() { return store.page(); }
  @RequiresAuthority("staff") @PostMapping("/open/two") String change() { return store.change(); }
  @GetMapping("/open") String open() { return "a"; }
}
class Store { String page() { return SecurityContextHolder.getContext().getAuthentication().getName(); } }`,
  ],
  [
    'somebody behind a door that lets all in',
    'Shop.java',
    `
import org.springframework.web.bind.annotation.*;
@Configuration class Config {
  @Bean SecurityWebFilterChain chain(ServerHttpSecurity http) {
    http.authorizeExchange(all -> all
      .matchers(ServerWebExchangeMatchers.pathMatchers(HttpMethod.GET, "/open"), ServerWebExchangeMatchers.pathMatchers(HttpMethod.POST, "/sign-in")).permitAll()
      .anyExchange().permitAll());
    return http.build();
  }
}
@RestController class Shop {
  Store store;
  @GetMapping("/alerts") String all() { return store.all(); }
  @GetMapping("/open") String open() { return "a"; }
}
class Store { String all() { return SecurityContextHolder.getContext().getAuthentication().getName(); } }`,
  ],
  [
    'a filter before all resources',
    'Shop.java',
    `
import jakarta.ws.rs.*;
@Provider class Tokens implements ContainerRequestFilter {
  @Context private ResourceInfo asked;
  public void filter(ContainerRequestContext context) {
    if (asked.getResourceMethod().isAnnotationPresent(PermitAll.class)) return;
    context.abortWith(Response.status(Response.Status.UNAUTHORIZED).build());
  }
}
@Path("/") class Shop {
  @GET @Path("alerts") public String all() { return "a"; }
  @GET @Path("open") @PermitAll public String open() { return "a"; }
  @GET @Path("closed") @RolesAllowed("staff") public String mine() { return "a"; }
}`,
  ],
  [
    'a group around the one that loads its file',
    'routes/staff.php',
    `<?php
Route::get('/alerts', fn () => []);
Route::get('/open', fn () => [])->withoutMiddleware('auth');`,
  ],
  [
    'what runs before all requests of a blueprint',
    'app.py',
    `
from flask import Flask, Blueprint, abort, request
app = Flask(__name__)
staff = Blueprint('staff', __name__)
@staff.before_request
def look():
    if not find(request.headers.get('X-Key')): abort(401)
@staff.route('/alerts')
def alerts(): return {}
@app.route('/open')
def free(): return {}
app.register_blueprint(staff)`,
  ],
  [
    'the middleware of an application',
    'main.py',
    `
from fastapi import FastAPI
from fastapi.responses import JSONResponse
app = FastAPI()
@app.middleware("http")
async def gate(request, call_next):
    if not find(request.headers.get("X-Key")): return JSONResponse({}, status_code=401)
    return await call_next(request)
@app.get("/alerts")
async def alerts(): return {}
other = FastAPI()
@other.get("/open")
async def free(): return {}`,
  ],
  [
    'somebody of whom nothing is known',
    'app.js',
    `
const express = require('express')
const gate = require('our-gate')
const app = express()
app.get('/open', (req, res) => res.json({}))
app.get('/mine', authenticate, (req, res) => res.json({}))
app.use(gate({ realm: 'staff' }))
app.get('/alerts', (req, res) => res.json({}))`,
  ],
  [
    'what is put around a class of handlers',
    'main.py',
    `
from flask import Flask
from flask.views import MethodView
from flask_jwt_extended import jwt_required
app = Flask(__name__)
class Alerts(MethodView):
    def get(self): return {}
class Ping(MethodView):
    def get(self): return {}
def add(routes, decorators=None):
    for path, resource in routes:
        view = resource.as_view(resource.__name__)
        for decorator in decorators or []:
            view = decorator(view)
        app.add_url_rule(path, view_func=view)
add([('/alerts', Alerts)], decorators=[jwt_required()])
add([('/open', Ping)])`,
  ],
  [
    'a router of its own, even for machines,',
    'main.go',
    `package main
import "net/http"
type closed struct{ mux *http.ServeMux }
func (c *closed) HandleFunc(path string, handler http.HandlerFunc) {
	c.mux.HandleFunc(path, func(w http.ResponseWriter, r *http.Request) {
		agent.CheckAuth(w, r, func(w http.ResponseWriter, r *http.Request) { handler(w, r) })
	})
}
func who(w http.ResponseWriter, r *http.Request) {
	if _, _, ok := r.BasicAuth(); !ok { w.WriteHeader(http.StatusUnauthorized) }
}
func text(w http.ResponseWriter, r *http.Request) { w.Write([]byte("a")) }
func main() {
	mux := http.NewServeMux()
	own := &closed{mux}
	own.HandleFunc("/alerts", text)
	own.HandleFunc("/tools/ping", text)
	mux.HandleFunc("/who", who)
	mux.HandleFunc("/open", text)
	http.ListenAndServe(":1", mux)
}`,
  ],
  [
    'whom a view asks in a way of its own, at an address where people sign in',
    'shop/urls.py',
    `
from django.http import HttpResponse
from django.urls import path
from django.views import View
from rest_framework.authentication import BaseAuthentication, SessionAuthentication
from rest_framework.decorators import api_view, authentication_classes
from rest_framework.exceptions import AuthenticationFailed
from rest_framework.permissions import AllowAny
from rest_framework.response import Response
from rest_framework.views import APIView
class DeviceAuthentication(BaseAuthentication):
    def authenticate(self, request): raise AuthenticationFailed()
class Lenient(SessionAuthentication):
    def enforce_csrf(self, request): return
class Token(APIView):
    authentication_classes = (DeviceAuthentication,)
    def post(self, request): return Response({})
class Code(Token):
    permission_classes = [AllowAny]
class Strict(APIView):
    def initial(self, request, *args, **kwargs):
        self.look(request)
        super().initial(request, *args, **kwargs)
    def look(self, request):
        if not request.headers.get("X-Key"): raise PermissionDenied()
    def post(self, request): return Response({})
class Refusal(HttpResponse):
    def __init__(self, *args, **kwargs): super().__init__(*args, **kwargs)
class Register(View):
    def post(self, request):
        if not known(request.POST.get("secret")): return Refusal("no", status=403)
        return HttpResponse("a")
class Free(APIView):
    authentication_classes = [Lenient]
    permission_classes = [AllowAny]
    def post(self, request): return Response({})
@api_view(["GET"])
@authentication_classes([DeviceAuthentication])
def start(request): return Response({})
urlpatterns = [path("alerts", Code.as_view()), path("auth/token", Token.as_view()), path("a/login", start),
    path("b/login", Strict.as_view()), path("register", Register.as_view()), path("open", Free().as_view())]`,
  ],
  [
    'a decorator of its own, whatever the address sounds like',
    'app.py',
    `
from flask import Flask, abort, request
from flask.views import MethodView
from acme import Guarded
app = Flask(__name__)
def device_only(view):
    def inner(*args, **kwargs):
        if not request.headers.get('X-Key'): abort(403)
        return view(*args, **kwargs)
    return inner
class Login(MethodView):
    decorators = [device_only]
    def post(self): return {}
class Other(Guarded):
    def post(self): return {}
@app.post('/alerts')
@device_only
def alerts(): return {}
@app.get('/version')
@device_only
def version(): return {}
@app.post('/open')
def free(): return {}
app.add_url_rule('/a/login', view_func=Login.as_view('a'))
app.add_url_rule('/b/login', view_func=Other.as_view('b'))`,
  ],
  [
    'a guard that nobody here can read',
    'routes/web.php',
    `<?php
use Illuminate\\Foundation\\Http\\FormRequest;
use Illuminate\\Http\\Request;
use Illuminate\\Support\\Facades\\Route;
class Login extends FormRequest {
    public function authorize() { return $this->user()->isStaff(); }
}
class LoginController {
    public function __construct() { $this->middleware('device'); }
    public function start(Request $request) { return []; }
}
class Staff {
    public function start(Request $request) { $this->authorize('start'); return []; }
}
Route::post('/alerts', fn () => [])->middleware('acme.gate');
Route::post('/a/login', fn (Login $request) => []);
Route::post('/b/login', [LoginController::class, 'start']);
Route::post('/c/login', [Staff::class, 'start']);
Route::post('/d/login', fn () => [])->can('start');
Route::post('/open', fn () => [])->middleware('throttle:5', 'guest');`,
  ],
  [
    'an attribute of its own',
    'src/LoginController.php',
    `<?php
namespace App\\Controller;
use App\\Security\\StaffOnly;
use Symfony\\Component\\Routing\\Attribute\\Route;
class LoginController {
    #[Route('/alerts', methods: ['GET'])] public function alerts() { return $this->json([]); }
    #[Route('/login', methods: ['POST'])] #[StaffOnly] public function login() { return $this->json([]); }
    #[Route('/open', methods: ['GET'])] public function open() { return $this->json([]); }
}`,
  ],
  [
    'somebody unknown, where nothing speaks of signing in and helpers stand before all,',
    'index.js',
    `
const express = require('express')
const { gate, keeper } = require('@acme/gate')
const app = express()
app.use(require('morgan')('dev'), require('compression')(), require('hpp')(), express.json())
app.get('/open', (req, res) => res.json([]))
app.get('/alerts', gate('staff'), (req, res) => res.json([]))
app.get('/kept', keeper((req, res) => res.json([])))
app.listen(1)`,
  ],
  [
    'what is signed, or a role that is asked for, where the door lets everybody pass,',
    'index.js',
    `
const express = require('express')
const { hasRole, hash } = require('@acme/people')
const app = express()
app.use((req, res, next) => {
  if (req.path === '/alerts' || req.path === '/open') return next()
  return req.get('authorization') === process.env.TOKEN ? next() : res.sendStatus(401)
})
const checkBotAuth = (sent) => { if (hash(sent.data) !== sent.hash) throw Error('Invalid data') }
app.post('/alerts', (req, res) => {
  try { checkBotAuth(req.body.sent); res.json([]) } catch (error) { res.status(400).send(error.message) }
})
app.post('/codes/:id/reset', (req, res, next) => {
  if (!hasRole(req.user, 'editor')) return next(new Error('You cannot reset it'))
  res.json([])
})
app.get('/open', (req, res) => res.json([]))
app.listen(1)`,
  ],
  [
    'somebody unknown before a group, where nothing speaks of signing in,',
    'main.go',
    `
package main
import ("net/http"; "github.com/go-chi/chi/v5"; "github.com/go-chi/chi/v5/middleware"; "acme.com/door")
func list(w http.ResponseWriter, r *http.Request) { w.Write([]byte("a")) }
func main() {
	r := chi.NewRouter()
	r.Use(middleware.Logger, middleware.Recoverer, middleware.CleanPath)
	r.Get("/open", list)
	r.Group(func(r chi.Router) { r.Use(door.New("a").Handler); r.Get("/alerts", list) })
	http.ListenAndServe(":1", r)
}`,
  ],
  [
    'middleware of a package that nobody here can read',
    'main.py',
    `
from acme import Keeper
from fastapi import FastAPI
from fastapi.middleware import Middleware
from fastapi.middleware.gzip import GZipMiddleware
from fastapi.middleware.trustedhost import TrustedHostMiddleware
app = FastAPI(middleware=[Middleware(TrustedHostMiddleware)])
app.add_middleware(GZipMiddleware)
staff = FastAPI()
staff.add_middleware(Keeper, url='https://people.example')
@staff.get('/alerts')
def alerts(): return []
@app.get('/open')
def free(): return []`,
  ],
  [
    'a wrapper that wants people to have signed in, whatever the address sounds like,',
    'main.go',
    `
package main
import ("net/http"; "github.com/gorilla/mux"; "acme.com/door")
func list(w http.ResponseWriter, r *http.Request) { w.Write([]byte("a")) }
func main() {
	r := mux.NewRouter()
	r.HandleFunc("/alerts", door.Use(list, door.RequireLogin))
	r.HandleFunc("/reset_password", door.Use(list, door.RequireLogin))
	r.HandleFunc("/open", list)
	http.ListenAndServe(":1", r)
}`,
  ],
])('%s closes it', async (_, path, code) => {
  // In each row, something closes `/alerts` and spares `/open`. Often it stands far from the
  // route: in a class above, a setting, a group, a wrapper or a filter. Some addresses sound like
  // places where people sign in, such as `/a/login`, `/register` or `/auth/token`, and yet their
  // code or something before it refuses strangers. So the sound of an address must not be taken as
  // proof that it is public.
  const root = mkdtempSync(join(tmpdir(), 'scan-'))
  mkdirSync(dirname(join(root, path)), { recursive: true })
  writeFileSync(join(root, path), code)
  // The settings of Symfony and the provider of Laravel go into each project, whatever its
  // language. For most rows they are foreign files: if their rules were applied there, or if they
  // added routes, the comparisons at the end would fail.
  mkdirSync(join(root, 'config/packages'), { recursive: true })
  writeFileSync(join(root, 'config/packages/security.yaml'), access)
  writeFileSync(join(root, 'RouteServiceProvider.php'), provider)
  const { project } = await scanProject(root, () => {})
  // Closed means one of two things: a way of signing in is known, or the gap `auth-unknown` says
  // that something before the route couldn't be judged. Only an operation with neither is open.
  // Rows where the guard comes from a package that isn't there, such as `gate('staff')`, therefore
  // pass with the gap alone.
  const isOpen = ({ security, gaps }: ScanOperation) => !security && !gaps.includes('auth-unknown')
  // The next check lists open routes only, so it would pass as well if `/alerts` hadn't been found
  // at all. This one rules that out.
  expect(project.operations.map((one) => one.path)).toContain('/alerts')
  // Exactly one route may be open. Where a row has more of them, such as `/closed`, `/metrics` or
  // `/b/login`, each must have a way of signing in or the gap, or it would show up here beside
  // `/open`.
  expect(project.operations.filter(isOpen).map((one) => one.path)).toEqual(['/open'])
})

test('nobody knows who has to sign in where settings let all in', async () => {
  const root = mkdtempSync(join(tmpdir(), 'scan-'))
  // The middleware does one of two things. If `RequireLogin` is off, it makes each caller an
  // admin, which satisfies `[Authorize]`; otherwise it reads the user from the header
  // `Authorization`. The code doesn't say how the setting stands, so neither answer would be
  // right.
  writeFileSync(
    join(root, 'Program.cs'),
    `
using Microsoft.AspNetCore.Mvc;
var builder = WebApplication.CreateBuilder(args);
builder.Services.AddAuthentication().AddJwtBearer();
var app = builder.Build();
app.UseMiddleware<Readers>();
app.MapGet("/cars", [Authorize] () => 1);
app.Run();
public class Readers(RequestDelegate next, Settings settings) {
  public async Task InvokeAsync(HttpContext context) {
    if (!settings.Security.RequireLogin) {
      context.User = new User { Name = "admin" };
      await next(context);
      return;
    }
    context.User = Read(context.Request.Headers["Authorization"]);
    await next(context);
  }
}`,
  )
  const { project } = await scanProject(root, () => {})
  // `[Authorize]` and `AddJwtBearer` together would usually mean a bearer token. Here `security`
  // has to be absent all the same, and the gap has to say that it is unknown. The single pair also
  // shows that one operation was found, and no more.
  expect(project.operations.map(({ security, gaps }) => [security, gaps.includes('auth-unknown')])).toEqual([
    [undefined, true],
  ])
})

// `AllowAny` only answers for the permissions of the REST framework. What stands in `MIDDLEWARE`
// runs before any view is called, and this one raises `PermissionDenied` if a header is missing.
// So the view's own words don't make it public.
test('what a program of Django puts before all views may refuse whom their rules let in', async () => {
  const root = mkdtempSync(join(tmpdir(), 'scan-'))
  writeFileSync(join(root, 'settings.py'), `MIDDLEWARE = ["doors.IdentityMiddleware"]`)
  // `META` spells a header in capitals, with underscores and the prefix `HTTP_`: `HTTP_X_IDENTITY`
  // is the header `X-Identity`. The class has no base and names no route; only the entry in the
  // settings ties it to the requests.
  writeFileSync(
    join(root, 'doors.py'),
    `
from django.core.exceptions import PermissionDenied
class IdentityMiddleware:
    def process_request(self, request):
        if "HTTP_X_IDENTITY" not in request.META: raise PermissionDenied()`,
  )
  writeFileSync(
    join(root, 'urls.py'),
    `
from django.urls import path
from rest_framework.permissions import AllowAny
from rest_framework.response import Response
from rest_framework.views import APIView
class Prices(APIView):
    permission_classes = [AllowAny]
    def get(self, request): return Response([])
urlpatterns = [path("prices", Prices.as_view())]`,
  )
  const { project } = await scanProject(root, () => {})
  const isPublic = ({ gaps, security }: ScanOperation) => !security && !gaps.includes('auth-unknown')
  // Either a known way of signing in or the gap will do, as only the claim of being public would
  // be wrong. The list with a single `false` also proves that the route was found; an empty one
  // would fail.
  expect(project.operations.map(isPublic)).toEqual([false])
})

// In the REST framework of Django, authentication runs before the permissions are checked. A class
// that raises an error there refuses the caller, even where the permissions of the view let
// everybody in. `Alerts` and `Orders` name no authentication, so they get `Strict` from the
// settings and are closed. `Free` inherits `AllowAny` from `Orders` but chooses `Lenient`, and is
// open.
test('a way of signing in that refuses strangers closes what has no rules of its own', async () => {
  const root = mkdtempSync(join(tmpdir(), 'scan-'))
  mkdirSync(join(root, 'shop'))
  writeFileSync(
    join(root, 'shop/settings.py'),
    'REST_FRAMEWORK = {"DEFAULT_AUTHENTICATION_CLASSES": ["shop.keys.Strict"]}',
  )
  // The two classes differ in what happens without a header. `Strict` reads it with brackets, gets
  // a `KeyError` and turns that into `AuthenticationFailed`. `Lenient` uses `get` and returns
  // `None`, which in this framework means that the caller is nobody known but may go on. Its own
  // `AuthenticationFailed` is reached only when a header was sent, so the mere presence of that
  // error in a class proves nothing.
  writeFileSync(
    join(root, 'shop/keys.py'),
    `
from rest_framework.authentication import BaseAuthentication
from rest_framework.exceptions import AuthenticationFailed
class Strict(BaseAuthentication):
    def authenticate(self, request):
        try:
            header = request.headers["authorization"]
        except KeyError as error:
            raise AuthenticationFailed("Nobody") from error
        return find(header), None
class Lenient(BaseAuthentication):
    def authenticate(self, request):
        header = request.headers.get("authorization")
        if not header:
            return None
        raise AuthenticationFailed("Wrong")`,
  )
  // An empty tuple and `[AllowAny]` both ask for no permission, so the difference between the
  // three views comes from their authentication alone.
  writeFileSync(
    join(root, 'shop/urls.py'),
    `
from django.urls import path
from rest_framework.permissions import AllowAny
from rest_framework.response import Response
from rest_framework.views import APIView
from shop.keys import Lenient
class Alerts(APIView):
    permission_classes = ()
    def get(self, request): return Response({})
class Orders(APIView):
    permission_classes = [AllowAny]
    def get(self, request): return Response({})
class Free(Orders):
    authentication_classes = [Lenient]
urlpatterns = [path("alerts", Alerts.as_view()), path("orders", Orders.as_view()), path("open", Free.as_view())]`,
  )
  const { project } = await scanProject(root, () => {})
  const isOpen = ({ security, gaps }: ScanOperation) => !security && !gaps.includes('auth-unknown')
  // Counted first, because the next line would also pass if one of the two closed routes were
  // lost.
  expect(project.operations).toHaveLength(3)
  expect(project.operations.filter(isOpen).map((one) => one.path)).toEqual(['/open'])
})

// The settings demand a signed-in user for each view that doesn't say otherwise. `Alerts` says
// nothing and is closed. `Reset` says nothing either, but builds on `PasswordResetView` of
// `dj_rest_auth`, which is for people who can't sign in and lets everybody ask. The package isn't
// in the project, so the import is all that tells.
test('rules for all views do not hold for one of a package that helps people sign in', async () => {
  const root = mkdtempSync(join(tmpdir(), 'scan-'))
  mkdirSync(join(root, 'shop'))
  writeFileSync(
    join(root, 'shop/settings.py'),
    `REST_FRAMEWORK = {
    "DEFAULT_PERMISSION_CLASSES": ["rest_framework.permissions.IsAuthenticated"],
    "DEFAULT_AUTHENTICATION_CLASSES": ["rest_framework.authentication.TokenAuthentication"],
}`,
  )
  writeFileSync(
    join(root, 'shop/urls.py'),
    `
from dj_rest_auth.views import PasswordResetView
from django.urls import path
from rest_framework.response import Response
from rest_framework.views import APIView
class Reset(PasswordResetView):
    def post(self, request): return Response({})
class Alerts(APIView):
    def post(self, request): return Response({})
urlpatterns = [path("reset", Reset.as_view()), path("alerts", Alerts.as_view())]`,
  )
  const { project } = await scanProject(root, () => {})
  // Only a known `security` counts here. Whether `/reset` has the gap `auth-unknown` or not makes
  // no difference to this test.
  const closed = project.operations.filter(({ security }) => security)
  expect(project.operations).toHaveLength(2)
  expect(closed.map((one) => one.path)).toEqual(['/alerts'])
})

// The last item of a row has one line for each operation: method, path and who may call. In the
// first row, the `ForbiddenException` of `login` depends on the body and not on who is asking, so
// it stays public. In the second, `guard(true)` takes a token from the query or a cookie, and
// `guard(false)` only the cookie; this flag has to be followed through two functions to tell GET
// from POST. In the third, a check of a permission closes two routes, but nothing tells how a user
// signs in.
test.each([
  [
    'of a route that Nest hands three things, its body is no request',
    'auth.controller.ts',
    `
import { Body, Controller, ForbiddenException, Post, Req, Res, UseGuards } from '@nestjs/common'
class UserGuard { canActivate(context) { return Boolean(context.switchToHttp().getRequest().headers['x-shop-key']) } }
@Controller('auth')
export class AuthController {
  @Post('login')
  async login(@Body() body: { username: string }, @Res() response: Response, @Req() request: Request) {
    if (!body.username) throw new ForbiddenException()
    return response.json({ from: request.headers['x-forwarded-host'] })
  }
  @Post('logout') @UseGuards(UserGuard) logout() {}
}`,
    ['POST /auth/login public', 'POST /auth/logout apiKey'],
  ],
  [
    'a token that a guard takes for some routes alone',
    'app.js',
    `
const express = require('express')
const { verify } = require('jsonwebtoken')
const app = express()
const find = (request, takesToken = false) => {
  const { token: shared } = request.query
  if (takesToken && shared) return users.get(shared)
  const own = request.cookies.token
  return own ? verify(own, process.env.JWT_SECRET) : null
}
const guard = (takesToken) => (request, response, next) => {
  if (!find(request, takesToken)) return response.status(401).end()
  next()
}
app.get('/cars', guard(true), (request, response) => response.json([]))
app.post('/cars', guard(false), (request, response) => response.json([]))`,
    ['GET /cars apiKey cookieAuth', 'POST /cars cookieAuth'],
  ],
  [
    'a permission that only signed-in users can have',
    'app.py',
    `
from functools import wraps
from flask import Flask
from flask_principal import Permission, RoleNeed
from werkzeug.exceptions import Unauthorized
app = Flask(__name__)
def require(permission):
    def wrapper(view):
        @wraps(view)
        def wrapped(*args, **kwargs):
            if permission.can():
                return view(*args, **kwargs)
            raise Unauthorized()
        return wrapped
    return wrapper
@app.get("/cars")
@require(Permission(RoleNeed("driver")))
def cars(): return {"count": 1}
@app.get("/boats")
def boats():
    permission = Permission(RoleNeed("sailor"))
    if not permission.can():
        raise Unauthorized()
    return {"count": 1}
@app.get("/prices")
def prices(): return {"count": 1}`,
    ['GET /boats open', 'GET /cars open', 'GET /prices public'],
  ],
])('who may call: %s', async (_, name, code, expected) => {
  const root = mkdtempSync(join(tmpdir(), 'scan-'))
  writeFileSync(join(root, name), code)
  const { project } = await scanProject(root, () => {})
  const found = project.operations.map(({ method, path, security, gaps }) => {
    // `security` is a list of records whose keys are the names of schemes. A list with one record
    // for `apiKey` and one for `cookieAuth` becomes `apiKey cookieAuth`, in the order of the list.
    const ways = listOf(security).flatMap((one) => Object.keys(recordOf(one)))
    // The gap comes first and hides schemes that were found beside it. Joining no names gives an
    // empty string, so it takes `||` to turn that into `public`; `??` would let the empty string
    // through.
    const who = gaps.includes('auth-unknown') ? 'open' : ways.join(' ') || 'public'
    return `${method} ${path} ${who}`
  })
  // Sorting goes by the whole line, method first, so the expected lines have to be in that order
  // too.
  expect(found.sort()).toEqual(expected)
  // Nobody sends what is only read for others.
  expect(
    project.operations.flatMap(({ parameters }) => parameters.filter((one) => one.in === 'query')),
  ).toEqual([])
})

// Whoever asks in a large program may stand where we don't look.
test('in a large program where people sign in, nothing is public without evidence', async () => {
  const root = mkdtempSync(join(tmpdir(), 'scan-'))
  // `requireUser` comes from a package that isn't in the project. Its name and the way it is used
  // are all that the scan can go by.
  const guard = `const user = await requireUser(request)\n`
  // Makes a route module of Remix, in which a `loader` answers GET and an `action` the other
  // methods. `own` is put at the very start of the handler, before anything is sent. Without it,
  // the module still imports `requireUser` but never calls it.
  const file = (does: 'action' | 'loader', own = '') =>
    `import { json } from '@remix-run/node'\nimport { requireUser } from '@acme/sign-in'\nexport const ${does} = async ({ request }) => { ${own}return json([]) }`
  // In names of Remix route files, a dot parts the address and `$` marks a parameter, so the last
  // one stands for `/counters/{id}/reset`. Both it and `login` sound as if strangers might call
  // them, and neither asks who is there.
  const files: Record<string, string> = {
    mine: file('loader', guard),
    login: file('action'),
    'counters.$id.reset': file('action'),
  }
  // Odd numbers ask for the user and even ones don't, which makes 20 of each. Together with
  // `mine`, 21 of the 43 routes show that people sign in to this program.
  for (let at = 0; at < 40; at++) files[`items${at}`] = file('loader', at % 2 ? guard : '')
  mkdirSync(join(root, 'app/routes'), { recursive: true })
  writeFileSync(join(root, 'package.json'), '{"dependencies":{"@remix-run/node":"^2"}}')
  for (const [name, code] of Object.entries(files)) writeFileSync(join(root, `app/routes/${name}.ts`), code)
  const { project } = await scanProject(root, () => {})
  const isOpen = ({ security, gaps }: ScanOperation) => !security && !gaps.includes('auth-unknown')
  expect(project.operations).toHaveLength(43)
  // The other 22 routes, which have no guard of their own, must carry the gap `auth-unknown`. That
  // holds for `login` as well: a familiar name is no evidence here.
  expect(project.operations.filter(isOpen).map((one) => one.path)).toEqual([])
})

// The table and the framework meet only in `app.js`. There the loop splits each key, such as `get
// /items7`, into a method and a path, and calls `app[method]` with them. The routes can be found
// only by following `routesOf` into the other file and then going through the loop for each entry.
test('a long table of routes is read where its file knows nothing of the framework', async () => {
  const root = mkdtempSync(join(tmpdir(), 'scan-'))
  // `signedIn` and `scope` are read by nobody and only make the table longer. The handler is the
  // result of a call, which `items.js` answers with a function of its own for each number.
  const entry = (at: number) =>
    `'get /items${at}': { signedIn: true, scope: 'items', handler: items.list(${at}) },`
  const routes = Array.from({ length: 300 }, (_, at) => entry(at))
  const files = {
    'items.js': 'exports.list = (at) => (req, res) => res.json([at])',
    'routes.js': `const items = require('./items')\nmodule.exports = () => ({\n${routes.join('\n')}\n})`,
    'app.js': `
const express = require('express')
const routesOf = require('./routes')
const app = express()
const routes = routesOf()
Object.keys(routes).forEach((key) => {
  const [method, path] = key.split(' ')
  app[method](path, routes[key].handler)
})
app.listen(3000)`,
  }
  for (const [path, code] of Object.entries(files)) writeFileSync(join(root, path), code)
  const { project } = await scanProject(root, () => {})
  // The exact number matters: if the scan stopped somewhere in the table or the loop, there would
  // be fewer, even though the first routes looked right.
  expect(project.operations).toHaveLength(300)
})

// What can't be read is said.
test('each of many alike parts stands where it says', async () => {
  const root = mkdtempSync(join(tmpdir(), 'scan-'))
  // Each `App` makes a router of its own in the constructor, below the address that it is given,
  // and `on` returns functions that are bound to that one. All instances run through the same few
  // lines, so the scan must not mix up what `this.hono` is for one of them with what it was for
  // another. The backslashes are doubled because the code stands in a template string.
  const maker = `import { Hono } from 'hono'
export const trim = (path: string) => path.replace(/\\/+$/, '')
export class App {
  readonly hono: Hono
  constructor({ start }: { start: string }) { this.hono = new Hono().basePath(trim(start)) }
  on(rule: { kind: string }) {
    const chain = rule.kind === 'open' ? [] : [check]
    const bind = (method: 'get' | 'post') => (path: string, ...handlers: Function[]) => this.hono[method].call(this.hono, path, ...chain, ...handlers)
    return { get: bind('get'), post: bind('post'), put: bind('put'), patch: bind('patch'), delete: bind('delete'), head: bind('head'), all: bind('all') }
  }
}`
  const names = Array.from({ length: 400 }, (_, index) => `/part${index}`)
  // Each statement makes its own `App` and adds one route to it: the eighth gives `/part7/all`.
  // With the kind `open` the chain stays empty, so `check`, which is defined nowhere, isn't
  // needed.
  const parts = names.map((name) => `new App({ start: '${name}' }).on({ kind: 'open' }).get('/all', list)`)
  writeFileSync(join(root, 'app.ts'), maker)
  writeFileSync(
    join(root, 'parts.ts'),
    `import { App } from './app'\nconst list = (c) => c.json([])\n${parts.join('\n')}`,
  )
  const { project } = await scanProject(root, () => {})
  // Both lists are sorted as texts, where `/part10/all` comes before `/part2/all`. That is fine as
  // long as both sides are sorted in the same way. If two instances were taken for one, a path
  // would be doubled and another one missing.
  expect(project.operations.map(({ path }) => path).sort()).toEqual(names.map((name) => `${name}/all`).sort())
})

test('what a program does after too long a work is unknown, and a finding says where', async () => {
  const root = mkdtempSync(join(tmpdir(), 'scan-'))
  // The numbers from 0 to 399, written out as a list in the scanned code.
  const many = JSON.stringify(Array.from({ length: 400 }, (_, index) => index))
  // The three loops would make 400 × 400 × 400 = 64 million rounds, more than the scan follows.
  // Two things come after them in `prepare`: the prefix is changed, and a route is added.
  // `settings` is handed over as an object, so the change would be seen outside as well.
  const code = `const app = require('express')()
const settings = { prefix: '/old' }
function prepare(settings) {
  for (const a of ${many}) for (const b of ${many}) for (const c of ${many}) { let sum = a + b; sum = sum + c }
  settings.prefix = '/new'
  app.get('/late', list)
}
prepare(settings)
app.get(settings.prefix + '/users', list)`
  writeFileSync(join(root, 'app.js'), code)
  const { project } = await scanProject(root, () => {})
  // Neither `/old/users` nor `/new/users` may be claimed. As `prepare` was given up midway, the
  // value of `prefix` is unknown from then on and becomes a parameter of the path. `/late` isn't
  // reached, and so it isn't listed; the finding below is what tells of it.
  expect(project.operations.map(({ path }) => path)).toEqual(['/{prefix}/users'])
  // There may be findings for other reasons, so only the first of this reason is looked at. Its
  // line is the one where `prepare` begins, the third of the scanned code, and not the one with
  // the loops.
  const [first] = project.unresolved.filter(({ reason }) => reason === 'not-followed')
  expect(first).toMatchObject({ origin: { file: 'app.js', line: 3 } })
})

test('routes that a macro of the program makes are a finding', async () => {
  const root = mkdtempSync(join(tmpdir(), 'scan-'))
  // The addresses stand only among the arguments of an attribute, and what the macro `api::routes`
  // makes of them isn't in the project. The line that is wanted below, the third, is the one with
  // `/tasks`: the import and the opening of the attribute come before it.
  const routes = `use actix_web::web;\n#[api::routes(\n  "/tasks" => [get(list), delete(clear)],\n)]\npub struct TasksApi;`
  writeFileSync(join(root, 'tasks.rs'), routes)
  const { project } = await scanProject(root, () => {})
  // With a list, `toMatchObject` compares the length too, so there has to be one finding and no
  // more. Of the finding itself, only the named fields count.
  expect(project.unresolved).toMatchObject([
    { reason: 'not-followed', origin: { file: 'tasks.rs', line: 3 } },
  ])
})

// The controller builds on a class of Symfony but has no route above its method. Without a
// finding, the result would be empty and look just like that of a project that answers no requests
// at all.
test('a program of which no route could be read is a finding', async () => {
  const root = mkdtempSync(join(tmpdir(), 'scan-'))
  const page = `<?php\nuse Symfony\\Bundle\\FrameworkBundle\\Controller\\AbstractController;\nclass Page extends AbstractController { public function show() { return []; } }`
  writeFileSync(join(root, 'Page.php'), page)
  const { project } = await scanProject(root, () => {})
  expect(project.unresolved).toMatchObject([{ reason: 'not-followed', origin: { file: 'Page.php' } }])
})

test('limits that attributes of PHP set are those of a schema, where it can say them', async () => {
  const root = mkdtempSync(join(tmpdir(), 'scan-'))
  // `String.raw` keeps the backslashes as PHP needs them; in a plain template, `\d` would lose its
  // backslash and `\#` as well. Each property of `Order` has a different limit, and the method
  // that takes it as its body makes the class a schema of the document.
  const shop = String.raw`<?php
use Symfony\Component\HttpKernel\Attribute\MapRequestPayload;
use Symfony\Component\Routing\Attribute\Route;
use Symfony\Component\Validator\Constraints as Assert;
class Order {
    #[Assert\Regex('#^[a-z]+\#\d$#u')] public string $code;
    #[Assert\Regex(pattern: '/^\d{4}$/')] public string $year;
    #[Assert\Regex('/^[a-z]+$/i')] public string $anyCase;
    #[Assert\Regex(pattern: '/<script/', match: false)] public string $refuses;
    #[Assert\Range(min: 1, max: 9)] public string $page;
    #[Assert\Range(min: 1, max: 9)] public int $count;
    #[Assert\GreaterThan(0)] #[Assert\LessThanOrEqual(value: 5)] public float $price;
    #[Assert\GreaterThan('today')] public \DateTimeImmutable $day;
}
class Shop {
    #[Route('/orders', methods: ['POST'])]
    public function add(#[MapRequestPayload] Order $order) { return new JsonResponse([]); }
}`
  writeFileSync(join(root, 'Shop.php'), shop)
  const { project } = await scanProject(root, () => {})
  // A pattern loses its delimiters and the flag `u`, and an escaped delimiter becomes a plain `#`.
  // `anyCase` gets none, as a schema has no flag for `i`; nor does `refuses`, which wants the text
  // not to match. The range of `page` is dropped because `minimum` holds for numbers, and `page`
  // is a string. `GreaterThan(0)` excludes the 0 itself, so it becomes `exclusiveMinimum`, while
  // `LessThanOrEqual` includes its 5 and becomes `maximum`. For `day`, the limit `today` is no
  // number.
  expect(recordOf(project.components[0]?.schema).properties).toEqual({
    code: { type: 'string', pattern: String.raw`^[a-z]+#\d$` },
    year: { type: 'string', pattern: String.raw`^\d{4}$` },
    anyCase: { type: 'string' },
    refuses: { type: 'string' },
    page: { type: 'string' },
    count: { type: 'integer', minimum: 1, maximum: 9 },
    price: { type: 'number', exclusiveMinimum: 0, maximum: 5 },
    day: { type: 'string', format: 'date-time' },
  })
})

// Both rows put something before the addresses while the program runs: one rebuilds its resources
// below `prefix()`, the other deploys them below the `path` that it is handed. Neither value can
// be read from the code.
test.each([
  [
    'a program moves its resources',
    `public class Mover implements ModelProcessor {
  public ResourceModel processResourceModel(ResourceModel model, Configuration config) {
    return new ResourceModel.Builder(false).addResource(Resource.builder(first(model)).path(prefix()).build()).build();
  }
}`,
  ],
  [
    'a program puts its server together itself',
    `public class Web {
  void deploy(Application application, String path) {
    ResteasyDeployment deployment = new ResteasyDeploymentImpl();
    deployment.setApplication(application);
    Servlets.deployment().setContextPath(path).addListeners(listenerFor(deployment));
  }
}`,
  ],
])('where %s, the beginning of their addresses is left open', async (_, mover) => {
  const root = mkdtempSync(join(tmpdir(), 'scan-'))
  // The class and its address share one name, so file `a.java` answers at `/a`.
  const resource = (name: string) =>
    `import jakarta.ws.rs.*;\n@Path("/${name}") public class ${name} { @GET public String list() { return "a"; } }`
  for (const name of ['a', 'b', 'c', 'd', 'e']) writeFileSync(join(root, `${name}.java`), resource(name))
  writeFileSync(join(root, 'Mover.java'), `import jakarta.ws.rs.*;\n${mover}`)
  const { project } = await scanProject(root, () => {})
  // The unknown beginning becomes a variable of the server. Its default is empty, so a reader who
  // fills in nothing gets the addresses as the resources say them, and whoever knows the real
  // beginning can set it.
  expect(project.servers).toEqual([{ url: '{basePath}', variables: { basePath: { default: '' } } }])
  // The paths themselves stay free of the unknown part. They are compared without sorting, so they
  // have to come in the order of the files.
  expect(project.operations.map(({ path }) => path)).toEqual(['/a', '/b', '/c', '/d', '/e'])
})

/**
 * Gives a record with one file, to be spread among the others of a project. The resource says
 * `/cars` and nothing of what comes before it, so any beginning in a result has to come from other
 * files.
 */
const cars = (folder: string) => ({
  [`${folder}/src/main/java/Cars.java`]: `import jakarta.ws.rs.*;\n@Path("/cars") public class Cars { @GET public String all() { return "a"; } }`,
})
/**
 * A server for such archives takes the name of the file as the beginning of all addresses. The
 * name is `finalName`, which refers to the artifact's id, so it is `shop-rest` once Maven's own
 * placeholder is filled in. The backslash keeps JavaScript from treating that placeholder as its
 * own.
 */
const archive = `<project><artifactId>shop-rest</artifactId><packaging>war</packaging><build><finalName>\${project.artifactId}</finalName></build></project>`
/**
 * `setting` is a piece of C# that reads the base from the configuration, and `name` keeps the
 * classes apart where one project has several programs. `Configure` sets the base before it maps
 * the controllers.
 */
const startup = (name: string, setting: string) => `public class Startup${name} {
  IConfiguration Configuration;
  public void ConfigureServices(IServiceCollection services) { services.AddControllers(); }
  public void Configure(IApplicationBuilder app) { app.UsePathBase(${setting}); app.UseEndpoints(all => all.MapControllers()); }
}`
/**
 * `controller('users')` answers GET at `/users`, whatever the base of the program is that it
 * belongs to.
 */
const controller = (name: string) =>
  `using Microsoft.AspNetCore.Mvc;\n[Route("${name}")] public class ${name}Controller : ControllerBase { [HttpGet] public string All() => "a"; }`

// Each row says the beginning in another place. An archive that is copied as `ROOT.war` stands at
// the top of Tomcat, so `/shop-rest` is gone there. In the row of .NET, one project holds several
// programs with a setting of the same name, and each has to get its own: `/api`, `/jobs` and
// `/desk`. `yard` has no such setting, so nothing is put before `/notes-yard`. The controller in
// `core`, which three programs are built with, is listed once, under `api`.
test.each([
  ['its name', { 'rest/pom.xml': archive, ...cars('rest') }, ['/shop-rest/cars']],
  [
    'the name that it gets in its server',
    {
      'rest/pom.xml': archive,
      ...cars('rest'),
      Dockerfile: 'COPY target/*.war /usr/local/tomcat/webapps/ROOT.war',
    },
    ['/cars'],
  ],
  [
    'what its container says',
    {
      ...cars('rest'),
      'rest/pom.xml': '<project><artifactId>rest</artifactId></project>',
      'docker/Dockerfile': 'ENV SERVER_SERVLET_CONTEXT_PATH=/shop\nCMD java -jar /rest.jar',
    },
    ['/shop/cars'],
  ],
  [
    'what starts it for developers',
    {
      'rest/pom.xml': archive,
      ...cars('rest'),
      'run/pom.xml':
        '<project><artifactId>run</artifactId><deployables><deployable><artifactId>shop-rest</artifactId><properties><context>/shop</context></properties></deployable></deployables></project>',
    },
    ['/shop/cars'],
  ],
  [
    'the settings of each program',
    {
      'core/Core.csproj': '<Project/>',
      'core/Users.cs': controller('users'),
      'api/Api.csproj': '<Project><ProjectReference Include="..\\core\\Core.csproj" /></Project>',
      'api/appsettings.json': '{ "Base": { "Path": "/api/" } }',
      'api/Startup.cs': startup('', 'new PathString(Configuration.GetSection("Base")["Path"])'),
      'api/Cars.cs': controller('cars'),
      'jobs/Jobs.csproj': '<Project/>',
      'jobs/appsettings.json': '{ "Base": { "Path": "/jobs" } }',
      'jobs/Startup.cs': startup('OfJobs', 'Configuration.GetValue<string>("Base:Path")'),
      'jobs/Runs.cs': controller('runs'),
      'core/Places.cs':
        'public static class Places { public static void Put(IApplicationBuilder app, IConfiguration all) { app.UsePathBase(all["Base:Path"]); } }',
      ...Object.fromEntries(
        ['desk', 'yard'].flatMap((name) => [
          [
            `${name}/${name}.csproj`,
            '<Project><ProjectReference Include="..\\core\\Core.csproj" /></Project>',
          ],
          [`${name}/appsettings.json`, name === 'desk' ? '{ "Base": { "Path": "/desk" } }' : '{ "Log": 1 }'],
          [
            `${name}/Startup.cs`,
            `public class Of${name} { IConfiguration all; public void Configure(IApplicationBuilder app) { Places.Put(app, all); } }`,
          ],
          [`${name}/Notes.cs`, controller(`notes-${name}`)],
        ]),
      ),
    },
    ['/api/cars', '/api/users', '/desk/notes-desk', '/jobs/runs', '/notes-yard'],
  ],
  [
    'what another server takes away',
    {
      'main.py': `from fastapi import FastAPI\napp = FastAPI(root_path="/api")\n@app.get("/cars")\ndef cars(): return []\ninner = FastAPI(root_path="/api/inner")\n@inner.get("/runs")\ndef runs(): return []\napp.mount("/inner", inner)`,
    },
    ['/api/cars', '/api/inner/runs'],
  ],
  [
    'what its worker takes off before the app sees an address',
    {
      'package.json': '{"name":"cars","type":"module"}',
      'index.js': `import app from './app'\nexport default { async fetch(request, env) {\n  const url = new URL(request.url)\n  if (url.pathname.startsWith('/api/')) {\n    url.pathname = url.pathname.replace('/api', '')\n    return app.fetch(new Request(url.toString(), request), env)\n  }\n  return env.assets.fetch(request)\n} }`,
      'app.js': `import { Hono } from 'hono'\nconst app = new Hono()\napp.get('/cars', (c) => c.json([]))\nexport default app`,
    },
    ['/api/cars'],
  ],
])('a program stands below %s, which whoever runs it may change', async (_, files, wanted) => {
  const root = mkdtempSync(join(tmpdir(), 'scan-'))
  for (const [path, code] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), code)
  }
  const { project } = await scanProject(root, () => {})
  // An operation may have servers of its own, as where one project holds several programs; if it
  // has none, those of the project hold. The beginning is read from the default of the variable
  // `basePath`, and is empty where there is no such variable.
  const startOf = ({ servers = project.servers }: ScanOperation) =>
    recordOf(recordOf(recordOf(listOf(servers)[0]).variables).basePath).default ?? ''
  // The default and the path are joined, such as `/shop-rest` and `/cars`. Since the beginning is
  // taken from the variable, a scan that wrote it into the path as well would give it twice and
  // fail.
  expect(project.operations.map((one) => startOf(one) + one.path).sort()).toEqual(wanted)
})

// The row of Maven has two versions. The first in the text is that of the parent, 9, so a search
// for the first `version` would give the wrong one.
test.each([
  ['package.json', '{"name":"cars","version":"2.4.0"}'],
  ['pyproject.toml', '[project]\nname = "cars"\nversion = "2.4.0"'],
  ['pom.xml', '<project><parent><version>9</version></parent><version>2.4.0</version></project>'],
])('a project has the version that its %s says', async (name, text) => {
  const root = mkdtempSync(join(tmpdir(), 'scan-'))
  writeFileSync(join(root, name), text)
  expect((await scanProject(root, () => {})).project.version).toBe('2.4.0')
})

// In each row, routes arrive in a way that the files alone don't explain: through a package, a
// loop over plug-ins, a decorator of unknown meaning or a filter that rewrites addresses. Some
// rows have routes that can be read as well, and there the result would look complete if nothing
// were said. The last item is a part of the message that has to be there.
test.each([
  [
    'a package that nobody here knows',
    {
      'app.ts': `import { initTRPC } from '@trpc/server'\nexport default initTRPC.create().router({ list })`,
    },
    /@trpc\/server/,
  ],
  [
    'a file that the program finds in its own way',
    {
      'app.js': `const express = require('express')\nconst app = express()\napp.get('/users', (req, res) => res.json([]))\nfor (const one of plugins()) one.load(app)`,
      'plugins/orders.js': `const express = require('express')\nexports.load = (context) => context.router.get('/orders', express.json(), context.list)`,
    },
    /could not be followed/,
  ],
  [
    'a decorator of its own, whose words a list keeps',
    {
      'app.ts': `import { Hono } from 'hono'\nconst app = new Hono()\napp.get('/users', (c) => c.json([]))\nfor (const one of kept()) app.on(one.method, one.path, one.answer)\nexport default app`,
      'cars.ts': `import type { Context } from 'hono'\nimport { ApiRoute } from './marks'\nexport class Cars { @ApiRoute('GET', 'cars') all(c: Context) { return c.json([]) } }`,
    },
    /could not be followed/,
  ],
  [
    'a controller of a package',
    {
      'Cars.java': `import org.springframework.web.bind.annotation.*;\nimport org.shelf.crud.CrudController;\n@RestController @RequestMapping("/cars") class Cars extends CrudController<Car> { @GetMapping("/new") String news() { return "a"; } }`,
    },
    /builds on one of a package/,
  ],
  [
    'a filter that gives them other addresses',
    {
      'Cars.java': `import jakarta.ws.rs.*;\n@Path("/cars") public class Cars { @GET public String all() { return "a"; } }`,
      'ShopFilter.java': `public class ShopFilter implements Filter {
  public void doFilter(ServletRequest request, ServletResponse response, FilterChain chain) {
    chain.doFilter(new HttpServletRequestWrapper(request) { @Override public String getRequestURI() { return withoutShop(request); } }, response);
  }
}`,
    },
    /filter changes addresses/,
  ],
  [
    'views that plug-ins bring',
    {
      'shop/urls.py': `from django.apps import apps\nfrom django.urls import include, path\nfrom rest_framework.routers import DefaultRouter\nrouter = DefaultRouter()\nfor config in apps.app_configs.values():\n    for view in config.viewsets:\n        router.register(view.endpoint_name, view)\nurlpatterns = [path("api/", include(router.urls))]`,
    },
    /Sets of views .* could not be followed/,
  ],
  [
    'a decorator of a package',
    {
      'cars.ts': `import { Get } from '@nestjs/common'\nimport { GarageController } from '@garage/core'\n@GarageController('cars') export class Cars { @Get() all() { return [] } }`,
    },
    /decorator that could not be followed/,
  ],
])('routes that come by %s are a finding', async (_, files, message) => {
  const root = mkdtempSync(join(tmpdir(), 'scan-'))
  for (const [path, code] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), code)
  }
  const { project } = await scanProject(root, () => {})
  // All messages are joined into one text, so it is enough if one of them fits, and others may
  // stand beside it. Without any finding the text is empty, and none of the patterns matches that.
  expect(project.unresolved.map((one) => one.message).join()).toMatch(message)
})

test('an application stands below what a sample of its settings says', async () => {
  const { root } = unpack(join(programs, 'flask-below.md'), 'operations')
  const { project } = await scanProject(root, () => {})
  // The variable bears the name of Flask's own setting, and not `basePath` as in the tests above.
  // What the sample says becomes the default only, since the settings that the program really runs
  // with may say something else.
  const variables = { APPLICATION_ROOT: { default: '/shop/api' } }
  expect(project.servers).toEqual([{ url: '{APPLICATION_ROOT}', variables }])
})

// Rules in `.gitignore` don't touch files that git tracks already. Both folders are named there,
// but the index has `server/app.ts`, so this one belongs to the project and `old/app.ts` doesn't.
test('what git keeps is read, though a later rule would leave it out', async () => {
  const root = mkdtempSync(join(tmpdir(), 'scan-'))
  const code = express('')
  for (const folder of ['.git', 'server', 'old']) mkdirSync(join(root, folder))
  writeFileSync(join(root, '.gitignore'), '/server/\n/old/')
  // Not a whole index, which also has a version, a count and data for each entry. There is only
  // the signature `DIRC` that begins one, and a path that ends with a zero byte.
  writeFileSync(join(root, '.git/index'), 'DIRC\0\0server/app.ts\0')
  writeFileSync(join(root, 'server/app.ts'), code)
  // The same program with another address. If the ignored folder were read, `/old` would show up
  // beside `/last`.
  writeFileSync(join(root, 'old/app.ts'), code.replace('/last', '/old'))
  const { project } = await scanProject(root, () => {})
  expect(project.operations.map((one) => one.path)).toEqual(['/last'])
})

// Some look at the address before they ask.
test.each([
  [
    'a filter that is told whom it lets pass',
    {
      'src/main/java/shop/SignedIn.java': `
package shop;
@WebFilter(urlPatterns = "/*", initParams = @WebInitParam(name = "spared", value = "/open#/ping"))
public class SignedIn implements Filter {
  private String[] spared;
  public void init(FilterConfig config) { spared = config.getInitParameter("spared").split("#"); }
  public void doFilter(ServletRequest request, ServletResponse response, FilterChain chain) {
    String path = ((HttpServletRequest) request).getRequestURI();
    Object user = ((HttpServletRequest) request).getSession().getAttribute("user");
    if (user != null) { chain.doFilter(request, response); return; }
    for (String one : spared) if (path.startsWith(one)) { chain.doFilter(request, response); return; }
    ((HttpServletResponse) response).setStatus(401);
  }
}`,
      'src/main/java/shop/Cars.java': `
package shop;
@RestController public class Cars {
  @GetMapping("/cars") public String all() { return ""; }
  @GetMapping("/open") public String open() { return ""; }
}`,
    },
  ],
  [
    'a module of servlets',
    {
      'src/main/webapp/WEB-INF/web.xml': `<web-app>
<filter><filter-name>all</filter-name><filter-class>com.google.inject.servlet.GuiceFilter</filter-class></filter>
<filter><filter-name>cars</filter-name><filter-class>org.glassfish.jersey.servlet.ServletContainer</filter-class></filter>
<filter-mapping><filter-name>all</filter-name><url-pattern>/*</url-pattern></filter-mapping>
<filter-mapping><filter-name>cars</filter-name><url-pattern>/cars/*</url-pattern></filter-mapping>
</web-app>`,
      'src/main/java/shop/Doors.java': `
package shop;
import com.google.inject.servlet.ServletModule;
public class Doors extends ServletModule {
  protected void configureServlets() { this.filter("/cars/staff/*").through(SignedIn.class); }
}
class SignedIn implements Filter {
  public void doFilter(ServletRequest request, ServletResponse response, FilterChain chain) {
    HttpSession session = ((HttpServletRequest) request).getSession(false);
    if (session == null) { ((HttpServletResponse) response).sendError(403); return; }
    chain.doFilter(request, response);
  }
}`,
      'src/main/java/shop/Cars.java': `
package shop;
import javax.ws.rs.*;
@Path("/") public class Cars {
  @GET @Path("staff") public String all() { return ""; }
  @GET @Path("open") public String open() { return ""; }
}`,
    },
  ],
  [
    'a file of rules',
    {
      'src/main/webapp/WEB-INF/shiro.ini':
        '[main]\ntokens = shop.Tokens\n[urls]\n/open = anon\n/cars/** = tokens\n',
      'src/main/java/shop/Cars.java': `
package shop;
import javax.ws.rs.*;
@Path("/") public class Cars {
  @GET @Path("cars") public String all() { return ""; }
  @GET @Path("open") public String open() { return ""; }
}
class Tokens extends AuthenticatingFilter {
  String tokenOf(HttpServletRequest request) { return request.getHeader("Authorization").replace("Bearer ", ""); }
}`,
    },
  ],
  [
    'a package with rules for addresses, whatever an interceptor thinks of old tokens,',
    {
      'src/main/resources/sureness.yml':
        'resourceRole:\n  # staff\n  - /cars/**===get===[staff]\n  - /open===get===[staff]\n\nexcludedResource:\n  - /open/**===*\n',
      'src/main/java/shop/Cars.java': `
package shop;
import org.springframework.web.bind.annotation.*;
class OldTokens implements HandlerInterceptor {
  public boolean preHandle(HttpServletRequest request, HttpServletResponse response, Object handler) {
    Subject subject = Holder.subject();
    if (subject == null) { return true; }
    if (isOld(request.getHeader("Authorization"))) { response.setStatus(401); return false; }
    return true;
  }
}
@Configuration class Config implements WebMvcConfigurer {
  public void addInterceptors(InterceptorRegistry registry) { registry.addInterceptor(new OldTokens()); }
}
@RestController class Cars {
  @GetMapping("/cars") String all() { return "a"; }
  @GetMapping("/open") String open() { return "a"; }
}`,
    },
  ],
  [
    'an interceptor of a package that is told what to check',
    {
      'src/main/resources/application.yml': 'sa-token:\n  token-name: shop\n',
      'src/main/java/shop/Cars.java': `
package shop;
import org.springframework.web.bind.annotation.*;
@Configuration class Config implements WebMvcConfigurer {
  public void addInterceptors(InterceptorRegistry registry) {
    registry.addInterceptor(new SaInterceptor(handle -> StpUtil.checkLogin())).addPathPatterns("/**");
  }
}
@RestController class Cars {
  @GetMapping("/cars") String all() { return "a"; }
  @SaIgnore @GetMapping("/open") String open() { return "a"; }
}`,
    },
  ],
  [
    'what controllers alone have before them',
    {
      'Program.cs': `
using Microsoft.AspNetCore.Mvc;
var builder = WebApplication.CreateBuilder(args);
builder.Services.AddControllers(options => options.Filters.Add(new AuthorizeFilter()));
builder.Services.AddAuthentication().AddJwtBearer();
var app = builder.Build();
app.MapControllers();
app.MapGroup("/open").AllowAnonymous().MapGet("", () => 1);
app.Run();
[ApiController] public class CarsController : ControllerBase { [HttpGet("/cars")] public int All() => 1; }`,
    },
  ],
  [
    'middleware with exceptions',
    {
      'Program.cs': `
var app = WebApplication.CreateBuilder(args).Build();
app.UseMiddleware<SignedIn>();
app.MapGet("/cars", () => 1);
app.MapGet("/open", () => 1);
app.Run();
public class SignedIn(RequestDelegate next) {
  public async Task InvokeAsync(HttpContext context) {
    var path = context.Request.Path.Value?.ToLower() ?? string.Empty;
    if (IsSpared(path)) { await next(context); return; }
    if (context.Request.Headers["X-Shop-Key"] == key) { await next(context); return; }
    context.Response.StatusCode = 401;
  }
  private bool IsSpared(string path) => path.StartsWith("/Open") || path == "/";
}`,
    },
  ],
  [
    'a guard with a list of exceptions',
    {
      'src/main.ts': `
import { Controller, Get, Injectable, Module, UnauthorizedException } from '@nestjs/common'
import { APP_GUARD, NestFactory } from '@nestjs/core'
import { AuthGuard } from '@nestjs/passport'
@Injectable() class SignedIn extends AuthGuard('jwt') {
  canActivate(context) {
    const request = context.switchToHttp().getRequest()
    const open = ['/ping', '/open']
    if (open?.includes(request?.path)) { return true }
    return super.canActivate(context)
  }
  handleRequest(error, user) { if (!user) throw new UnauthorizedException(); return user }
}
@Controller() class Cars { @Get('cars') all() { return [] } @Get('open') open() { return [] } }
@Module({ controllers: [Cars], providers: [{ provide: APP_GUARD, useClass: SignedIn }] }) class App {}
NestFactory.create(App).then((app) => app.listen(1))`,
    },
  ],
  [
    'one of several before an answer, of which one writes a log and one has only such a name,',
    {
      'src/app.js': `
const Koa = require('koa')
const route = require('koa-route')
const app = new Koa()
app.use(async (ctx, next) => { await next(); log({ who: ctx.get('authorization') || '-' }) })
const connectAdminData = async (ctx, next) => { ctx.data = await connect('admin'); await next() }
app.use(connectAdminData)
app.use(route.get('/open', async (ctx) => { ctx.body = [] }))
app.use(async (ctx, next) => {
  if (!ctx.get('authorization')) { ctx.status = 401; return }
  await next()
})
app.use(route.get('/cars', async (ctx) => { ctx.body = [] }))
app.listen(1)`,
    },
  ],
  [
    'a guard that a module brings when it is made',
    {
      'src/main.ts': `
import { Controller, Get, Module, SetMetadata, UnauthorizedException } from '@nestjs/common'
import { APP_GUARD, NestFactory, Reflector } from '@nestjs/core'
const Public = () => SetMetadata('public', true)
class AuthGuard {
  constructor(private reflector: Reflector) {}
  canActivate(context) {
    if (this.reflector.get('public', context.getHandler())) return true
    if (!context.switchToHttp().getRequest().headers.authorization?.startsWith('Bearer ')) throw new UnauthorizedException()
    return true
  }
}
@Controller() class Cars { @Get('cars') all() { return [] } @Public() @Get('open') open() { return [] } }
@Module({}) class App {
  static async register() {
    return { module: App, controllers: [Cars], providers: [{ provide: APP_GUARD, useClass: AuthGuard }] }
  }
}
async function start() { const app = await NestFactory.create(await App.register()); await app.listen(1) }
void start()`,
    },
  ],
  [
    'a hook that looks at what each route says of itself',
    {
      'src/app.ts': `
import fastify from 'fastify'
import { PUBLIC_ROUTE } from '@cars/shared'
const app = fastify()
const isOpen = (request) => request.routeOptions.config?.security?.access === 'PUBLIC'
const tokenOf = (request) => request.headers.authorization ?? request.cookies.token
app.addHook('preHandler', async (request) => {
  if (tokenOf(request) || !isOpen(request)) request.user = await verify(tokenOf(request))
  if (!request.user && !isOpen(request)) throw Object.assign(new Error('Who are you?'), { statusCode: 401 })
})
app.get('/open', { config: { security: PUBLIC_ROUTE } }, async () => [])
app.get('/cars', async () => [])
app.listen({ port: 1 })`,
    },
  ],
  [
    'what puts another guard before the next, and what only notes who is there,',
    {
      'main.go': `package main
import ("context"; "net/http"; "github.com/go-chi/chi/v5")
func tokenMiddleware(next http.Handler) http.Handler {
	return http.HandlerFunc(func(w http.ResponseWriter, r *http.Request) {
		if token := r.URL.Query().Get("token"); token != "" && token != "a" { http.Error(w, "no", http.StatusUnauthorized); return }
		next.ServeHTTP(w, r)
	})
}
func isAuthed(r *http.Request) bool { c, err := r.Cookie("session"); return err == nil && c.Value == "a" }
func authMiddleware(next http.Handler) http.Handler {
	return http.HandlerFunc(func(w http.ResponseWriter, r *http.Request) {
		next.ServeHTTP(w, r.WithContext(context.WithValue(r.Context(), "authed", isAuthed(r))))
	})
}
func signedIn(next http.Handler) http.Handler {
	return http.HandlerFunc(func(w http.ResponseWriter, r *http.Request) {
		if r.Header.Get("Authorization") == "" { http.Error(w, "no", http.StatusUnauthorized); return }
		next.ServeHTTP(w, r)
	})
}
func requireAuth(next http.Handler) http.Handler {
	return http.HandlerFunc(func(w http.ResponseWriter, r *http.Request) { signedIn(next).ServeHTTP(w, r) })
}
func list(w http.ResponseWriter, r *http.Request) { w.Write([]byte("all")) }
func main() {
	r := chi.NewRouter()
	r.Use(tokenMiddleware)
	r.With(authMiddleware).Get("/settings", list)
	r.With(requireAuth).Get("/cars", list)
	http.ListenAndServe(":1", r)
}`,
    },
  ],
])('%s asks who comes only where it means that', async (_, files) => {
  const root = mkdtempSync(join(tmpdir(), 'scan-'))
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), text)
  }
  const { project } = await scanProject(root, () => {})
  // Only a known way of signing in counts. Unlike in the tests that also accept the gap
  // `auth-unknown`, the scan has to have understood the check here.
  const asked = project.operations.filter(({ security }) => security).map(({ path }) => path)
  // Makes sure that the spared route was found too; the list of closed ones couldn't show that it
  // is missing.
  expect(project.operations).toHaveLength(2)
  expect(asked).toEqual([expect.stringMatching(/^\/cars(?:\/staff)?$/)])
})

// In Fastify, `$id` gives a schema a name for others to refer to, but only once it has been added
// to the application. Here `room` is just a value that is used twice, so no reference to `Room`
// could be resolved. The body and the answer each have to spell the schema out.
test('a schema that routes share without adding it has its name in none of their contracts', async () => {
  const root = mkdtempSync(join(tmpdir(), 'scan-'))
  const code = `
import fastify from 'fastify'
const app = fastify()
const room = { $id: 'Room', type: 'object', properties: { beds: { type: 'integer' } } }
app.post('/rooms', { schema: { body: room, response: { 200: { type: 'array', items: room } } } }, async () => [])
app.listen({ port: 1 })`
  writeFileSync(join(root, 'app.ts'), code)
  const document = buildDocument((await scanProject(root, () => {})).project)
  // What is left of `room` without its `$id`.
  const schema = { type: 'object', properties: { beds: { type: 'integer' } } }
  // This says that the schema is there in both places, but it would let additional keys pass, such
  // as an `$id` that was copied along.
  expect(document.paths!['/rooms']!.post).toMatchObject({
    requestBody: { content: { 'application/json': { schema } } },
    responses: { 200: { content: { 'application/json': { schema: { type: 'array', items: schema } } } } },
  })
  // Searches the text of the whole document for that reason, so that the key can't hide at any
  // depth.
  expect(JSON.stringify(document)).not.toContain('$id')
})
