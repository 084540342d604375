import type { SnippetRequest } from './request'
import * as c from './targets/c'
import * as clojure from './targets/clojure'
import * as csharp from './targets/csharp'
import * as dart from './targets/dart'
import * as fsharp from './targets/fsharp'
import * as go from './targets/go'
import { http1 } from './targets/http1'
import * as java from './targets/java'
import * as javascript from './targets/javascript'
import * as kotlin from './targets/kotlin'
import * as node from './targets/node'
import * as objc from './targets/objc'
import * as ocaml from './targets/ocaml'
import * as php from './targets/php'
import * as powershell from './targets/powershell'
import * as python from './targets/python'
import * as r from './targets/r'
import * as ruby from './targets/ruby'
import * as rust from './targets/rust'
import * as shell from './targets/shell'
import * as swift from './targets/swift'

/** Writes the lines of a program that sends the request. */
export type Target = (request: SnippetRequest) => string[]

/** Every language with its clients, in the order in which they are offered. */
export const targets: Record<string, Record<string, Target>> = {
  c: { libcurl: c.libcurl },
  csharp: { httpclient: csharp.httpClient, restsharp: csharp.restSharp },
  clojure: { 'clj-http': clojure.cljHttp },
  dart: { http: dart.http },
  fsharp: { httpclient: fsharp.httpClient },
  go: { 'new-request': go.newRequest },
  http: { http1 },
  java: {
    asynchttp: java.asyncHttp,
    'java-net-http': java.javaNetHttp,
    okhttp: java.okHttp,
    unirest: java.unirest,
  },
  javascript: {
    axios: javascript.axios,
    fetch: javascript.fetch,
    jquery: javascript.jquery,
    ofetch: javascript.ofetch,
    xhr: javascript.xhr,
  },
  kotlin: { okhttp: kotlin.okHttp },
  node: {
    axios: node.forNode(javascript.axios),
    fetch: node.forNode(javascript.fetch),
    ofetch: node.forNode(javascript.ofetch),
    undici: node.undici,
  },
  objc: { nsurlsession: objc.nsurlsession },
  ocaml: { cohttp: ocaml.cohttp },
  php: { curl: php.curl, guzzle: php.guzzle, 'laravel-http': php.laravelHttp },
  powershell: {
    'invoke-restmethod': powershell.invokeRestMethod,
    'invoke-webrequest': powershell.invokeWebRequest,
  },
  python: {
    aiohttp: python.aiohttp,
    'http-client': python.httpClient,
    'httpx-async': python.httpxAsync,
    'httpx-sync': python.httpxSync,
    requests: python.requests,
  },
  r: { httr2: r.httr2 },
  ruby: { 'net-http': ruby.netHttp },
  rust: { reqwest: rust.reqwest },
  shell: { curl: shell.curl, httpie: shell.httpie, wget: shell.wget },
  swift: { nsurlsession: swift.nsurlsession },
}
