/*
 * Runs the real highlighter, with its grammars loaded on demand, over one sample per language. The
 * samples check that tokens keep the text and take their colours from the theme's variables. The
 * other tests cover aliases, unknown names, escaping and the length limit. The grammars stay
 * loaded between tests, as the highlighter's module keeps them.
 */
import { expect, test } from 'vitest'
import type { grammars } from './grammars'
import { highlightHtml, highlightTokens } from './highlighter'

/**
 * Typed by the keys of `grammars`, so a new grammar without a sample doesn't compile. A sample
 * needs pieces of at least two colours, or its test can't pass.
 */
const samples: Record<keyof typeof grammars, string> = {
  bash: `curl -X POST "$URL/pets" \\\n  -H 'accept: application/json' | jq '.[] | .name'`,
  c: '#include <stdio.h>\nint main(void) { printf("%d\\n", 42); return 0; }',
  clojure: '(require \'[clj-http.client :as client])\n(client/get "https://a.test" {:as :json})',
  cpp: 'template <class T> T twice(const T& one) { return one + one; } // T',
  csharp: 'using System.Net.Http;\nvar client = new HttpClient { BaseAddress = new Uri($"https://{host}") };',
  css: '.pet:hover { color: rgb(0 0 0 / 50%); }',
  dart: "import 'package:http/http.dart' as http;\nvoid main() async => print(await http.get(url));",
  diff: '- old\n+ new',
  fsharp: 'open System.Net.Http\nlet client = new HttpClient()',
  go: 'package main\nimport "net/http"\nfunc main() { res, _ := http.Get("https://a.test") }',
  graphql: 'query Pets($limit: Int = 10) { pets(first: $limit) { id name } }',
  html: '<p class="a">Hello <b>you</b></p><script>let a = 1</script>',
  http: 'POST /pets HTTP/1.1\ncontent-type: application/json\n\n{"name": "Rex"}',
  ini: '[server]\nport = 80 ; plain',
  java: 'var request = HttpRequest.newBuilder().uri(URI.create("https://a.test")).GET().build();',
  javascript: 'const answer = await fetch(url, { method: "GET" })',
  json: '{"name": "Rex", "age": 3, "tags": [null, true]}',
  kotlin: 'val client = OkHttpClient()\nfun main() { println("$client") }',
  'objective-c': '#import <Foundation/Foundation.h>\nNSString *name = @"Rex";',
  ocaml: 'let () = Lwt_main.run (Client.get (Uri.of_string "https://a.test"))',
  php: '<?php\n$client = new Client();\necho $client->get("https://a.test")->getBody();',
  powershell: '$headers = @{ "accept" = "application/json" }\nInvoke-RestMethod -Uri $uri -Headers $headers',
  protobuf: 'syntax = "proto3";\nservice Pets { rpc List (Empty) returns (stream Pet); }',
  python: 'import requests\nprint(requests.get(f"https://a.test/{id}", timeout=3).json())',
  r: 'library(httr)\nresponse <- GET("https://a.test", add_headers(accept = "json"))',
  ruby: 'require \'net/http\'\nputs Net::HTTP.get(URI("https://a.test/#{id}"))',
  rust: 'async fn main() -> Result<(), Error> { let body = get("https://a.test").await?; Ok(()) }',
  scala: 'case class Pet(name: String)\nval pets = List(Pet("Rex"))',
  sql: "SELECT id, name FROM pets WHERE name LIKE 'R%' ORDER BY id;",
  swift:
    'let url = URL(string: "https://a.test/\\(id)")!\nprint(try await URLSession.shared.data(from: url))',
  toml: '[package]\nname = "pets"\nedition = 2021',
  tsx: 'export const Pet = ({ name }: Props) => <p className="pet">{name}</p>',
  typescript: 'interface Pet { name: string }\nconst pets: Pet[] = []',
  xml: '<?xml version="1.0"?><pet id="1"><name>Rex</name></pet>',
  yaml: 'openapi: 3.2.0\ninfo: { title: Pets } # ours',
}

test.each(Object.entries(samples))('%s is coloured and keeps its text', async (language, code) => {
  // This first call also waits for the grammar; a null here makes the next line throw.
  const lines = await highlightTokens(code, language)
  // Tokens hold no line breaks, so they are put back between the lines. Any character lost or
  // doubled shows as a difference.
  expect(lines!.map((line) => line.map((token) => token.content).join('')).join('\n')).toBe(code)
  // Tokenizes anew at each call, which gives the poll below a fresh result each time.
  const colors = async () =>
    new Set((await highlightTokens(code, language))!.flat().map(({ color }) => color))
  // A line that takes too long stays plain: on a busy machine the first one, while the grammar is made ready.
  await expect.poll(async () => (await colors()).size).toBeGreaterThan(1)
  // A token without a colour yields undefined here, which counts as false and fails the test.
  expect([...(await colors())].every((color) => color?.startsWith('var(--color-'))).toBe(true)
})

test('other names lead to the same grammar, unknown ones to nothing', async () => {
  // The sample has a `<` to show the escaping.
  const html = await highlightHtml('curl -s "$URL" # <now>', 'bash')
  // `class` must follow `<pre` at once, and the `s` flag lets the dots run across lines.
  expect(html).toMatch(/^<pre class="shiki[^>]*><code>.*&#x3C;now>.*<\/code><\/pre>$/s)
  // "SHELL" is lowered and then found among the aliases, hence the very same HTML.
  expect(await highlightHtml('curl -s "$URL" # <now>', 'SHELL')).toBe(html)
  expect(await highlightHtml('MOVE 1 TO A.', 'cobol')).toBeNull()
  // Every plain object inherits `constructor`, so a lookup that isn't limited to own keys would
  // find something.
  expect(await highlightHtml('x', 'constructor')).toBeNull()
})

test('only tokens are refused for very long code', async () => {
  // 300,000 letters and two quotes make 300,002 characters, just over the limit of
  // `highlightTokens`.
  const code = `"${'a'.repeat(300_000)}"`
  expect(await highlightTokens(code, 'json')).toBeNull()
  // `highlightHtml` has no such limit, so the same text still comes back as HTML.
  expect(await highlightHtml(code, 'json')).toContain('aaaa')
})
