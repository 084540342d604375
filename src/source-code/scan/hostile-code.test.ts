/*
 * Runs the whole scan over small made-up projects whose code is built to make a reader of programs
 * hang, overflow or give up. Each test writes its sources to a new temporary folder, scans that
 * and compares the sorted paths of the operations, and mostly also the messages about what was
 * left unresolved. An endless loop or a pattern that backtracks too far shows up as a test that
 * runs out of time, so the sizes of the inputs matter as much as the expected results.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { scanProject } from './scan-project'

/**
 * Without `mostSteps`, the scan's own default limit holds. Every call gets its own folder, so
 * projects scanned in one test don't mix.
 */
async function scanned(files: Record<string, string>, mostSteps?: number) {
  const root = mkdtempSync(join(tmpdir(), 'hostile-'))
  for (const [path, text] of Object.entries(files)) {
    // Paths like `rs/src/main.rs` need their folders first; `recursive` also lets this pass where
    // the folder exists already, as for files at the root.
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), text)
  }
  const { project } = await scanProject(root, () => {}, mostSteps)
  // Sorting makes the result independent of the order in which files are read. Duplicates stay, so
  // a route told twice fails a test.
  return [project.operations.map(({ path }) => path).sort(), project.unresolved.map(({ message }) => message)]
}

const app = (...code: string[]) =>
  ["import express from 'express'", 'const app = express()', ...code, 'app.listen(1)'].join('\n')
const answers = (path: string) => `app.get('${path}', (req, res) => res.json({ id: 1 }))`

test('blank lines without end are read as fast as any others', async () => {
  // A pattern that tries all the remaining blank lines again from each one would take about
  // 200,000² / 2 = 20 billion steps.
  const blank = '\n'.repeat(200_000)
  const files = {
    'js/app.js': app(blank, answers('/js')),
    'py/app.py': `from fastapi import FastAPI\napp = FastAPI()\n${blank}@app.get('/py')\ndef list(): return 1\n`,
    'go/go.mod': 'module shop\n',
    'go/main.go': `package main\nimport "net/http"\n${blank}func main() {
      http.HandleFunc("GET /go", func(w http.ResponseWriter, r *http.Request) { w.WriteHeader(204) })
      http.ListenAndServe(":1", nil)\n}`,
    'java/Cars.java': `import org.springframework.web.bind.annotation.*;\n${blank}@RestController
      class Cars { @GetMapping("/java") String list() { return "a"; } }`,
    'php/app.php': `<?php\n${blank}$app = Slim\\Factory\\AppFactory::create();
      $app->get('/php', function ($request, $response) { return $response; });\n$app->run();`,
    'cs/Program.cs': `var app = WebApplication.CreateBuilder(args).Build();\n${blank}app.MapGet("/cs", () => "a");\napp.Run();`,
    'rs/Cargo.toml': '[package]\nname = "shop"\n',
    'rs/src/main.rs': `use axum::{Router, routing::get};\n${blank}async fn list() -> String { String::new() }
      fn main() { axum::serve(listener, Router::new().route("/rs", get(list))); }`,
  }
  expect(await scanned(files)).toEqual([['/cs', '/go', '/java', '/js', '/php', '/py', '/rs'], []])
})

test('loops within loops end, whatever they make', async () => {
  // Four loops over 20 letters run their body 20⁴ = 160,000 times.
  const inLoops = (body: string) =>
    `${['a', 'b', 'c', 'd'].map((name) => `for (const ${name} of ${JSON.stringify([...'abcdefghijklmnopqrst'])}) `).join('')}{ ${body} }`
  const text = app("let text = ''", inLoops('text += a + b + c + d'), answers('/cars'))
  expect(await scanned({ 'app.js': text })).toEqual([['/cars'], []])

  // Each round makes another path, from `/a/a/a/a` to `/t/t/t/t`, so only the limit on routes can
  // bring 160,000 down to 1000.
  const routes = app(inLoops('app.get("/" + [a, b, c, d].join("/"), (req, res) => res.json({ id: 1 }))'))
  const [paths, findings] = await scanned({ 'app.js': routes })
  expect(paths).toHaveLength(1000)
  expect(findings).toEqual(['Loops add more than a thousand routes here. Only the first ones were read.'])
})

test('a value that leads back to itself ends', async () => {
  const program = `using Shop;
    var app = WebApplication.CreateBuilder(args).Build();
    app.Logger.LogInformation(ShopEvents.Assembly.FullName);
    app.MapGet("/cars", () => "a");
    app.Run();`
  // The field has the name of the property that its own value reads, so looking up `Assembly` by
  // name alone leads back to this field.
  const events = `namespace Shop;
    public sealed class ShopEvents { public static readonly Assembly Assembly = typeof(ShopEvents).Assembly; }`
  expect(await scanned({ 'Program.cs': program, 'ShopEvents.cs': events })).toEqual([['/cars'], []])
})

test('types that hold ever larger ones of themselves end', async () => {
  // Each step into a field can give a type not seen before, as `Car<T>` leads to `Car<Owner<T>>`
  // and then `Car<Owner<Owner<T>>>`. Remembering the types already visited is not enough to end
  // this.
  const cars = `import org.springframework.web.bind.annotation.*;
    @RestController class Cars { @GetMapping("/cars") Car<Owner<String>> list() { return null; } }
    class Car<T> { Owner<Car<T>> owner; Owner<List<T>> owners; Car<Owner<T>> next; T sold; }
    class Owner<T> { Car<Owner<T>> car; Car<Map<String, T>> cars; Owner<Car<Car<T>>> next; T name; }`
  expect(await scanned({ 'Cars.java': cars })).toEqual([['/cars'], []])
})

test('a text put together of too many parts costs its own line only', async () => {
  const parts = Array.from({ length: 20_000 }, () => '"a"').join(' + ')
  const shop = `package main\nimport "net/http"\nvar name = ${parts}\nfunc main() {
    http.HandleFunc("GET /cars", func(w http.ResponseWriter, r *http.Request) { w.WriteHeader(204) })
    http.ListenAndServe(":1", nil)\n}`
  // Only the paths are compared: whether the long text is reported is left open.
  expect((await scanned({ 'go.mod': 'module shop\n', 'main.go': shop }))[0]).toEqual(['/cars'])
})

test('aliases of YAML that hold billions of others, or themselves, are left', async () => {
  // Each list holds the one before it ten times, so `a12` stands for 10¹² values in a few lines of
  // text. Expanding aliases before use would never finish.
  const lists = Array.from({ length: 12 }, (_, at) => `a${at + 1}: &a${at + 1} [${`*a${at}, `.repeat(10)}]`)
  const gateway = (method: string) =>
    `a0: &a0 x\n${lists.join('\n')}\nown: &own [*own]\nfunctions: { all: { events: [{ http: { path: /cars, method: ${method} } }] } }`
  for (const method of ['*a12', '*own'])
    expect(await scanned({ 'app.js': app(answers('/cars')), 'serverless.yml': gateway(method) })).toEqual([
      ['/cars'],
      [],
    ])
})

test('a file that the parser gives up on costs no other one', async () => {
  const program = (path: string) =>
    `var app = WebApplication.CreateBuilder(args).Build();\napp.MapGet("${path}", () => "a");\napp.Run();\n`
  // `/lost` stands in valid code before the endless `a<`, yet is not expected: the file is given
  // up as a whole.
  const files = {
    'A.cs': `${program('/lost')}var a = ${'a<'.repeat(50_000)}`,
    'Program.cs': program('/cars'),
  }
  expect((await scanned(files))[0]).toEqual(['/cars'])
})

test('a program with more handlers than can be followed is still told to its end', async () => {
  const handlers = Array.from(
    { length: 30 },
    (_, at) =>
      `app.get('/cars/${at}', (req, res) => { const cars = find('${at}'); res.json({ cars, at: ${at} }) })`,
  )
  // Each handler calls this with another name, so 30 calls make 6000 pushes, and one result can't
  // serve them all.
  const find = `function find(name) { const found = []; ${'found.push({ name, colour: name + "red" });'.repeat(200)} return found }`
  const files = { 'app.js': app(find, ...handlers) }
  const [paths, findings] = await scanned(files, 20_000)
  expect(paths).toHaveLength(30)
  expect(findings).toEqual([
    expect.stringMatching(/^This program is very large\. From here on, \d+ handlers/),
  ])
  // The same files under the default limit give the same paths and no message, so the message
  // above comes from the 20,000 steps alone.
  expect(await scanned(files)).toEqual([paths, []])
})
