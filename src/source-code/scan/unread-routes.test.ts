import { expect, test } from 'vitest'
import { braces } from '../frameworks/path-styles'
import { unreadIn } from './unread-routes'

test.each([
  [
    'main.go',
    'import (\n\t"fmt"\n\t"github.com/beego/beego/v2/server/web"\n)',
    'github.com/beego/beego/v2/server/web',
  ],
  ['main.go', 'import (\n\t"github.com/beego/beego/v2/core/logs"\n)', undefined],
  ['api.go', 'import restful "github.com/emicklei/go-restful/v3"', 'github.com/emicklei/go-restful'],
  ['old.go', '// import "github.com/kataras/iris/v12"', undefined],
  [
    'api.pb.gw.go',
    '\t"github.com/grpc-ecosystem/grpc-gateway/v2/runtime"\nfunc a(mux *runtime.ServeMux)',
    undefined,
  ],
  [
    'run.go',
    '\t"github.com/grpc-ecosystem/grpc-gateway/v2/runtime"\nm := runtime.NewServeMux()',
    'grpc-gateway',
  ],
  ['app.go', 'import "github.com/evergreen-ci/gimlet"\nvar user gimlet.User', undefined],
  ['Startup.cs', 'routes.MapDynamicControllerRoute<Places>("{**path}");', 'MapDynamicControllerRoute'],
  ['main.rs', 'use poem::{Route, get};', 'poem'],
  ['Cars.kt', '@RestController\nclass Cars', 'Kotlin'],
  ['Cars.java', '@RestController\nclass Cars {}', undefined],
  ['Cars.java', '@WebServlet("/cars")\npublic class Cars extends HttpServlet {}', 'HttpServlet'],
  ['main.rs', 'use warp_core::Filter;', undefined],
  ['src/pages/api/cars.ts', 'export const GET: APIRoute = () => new Response()', 'Astro'],
  ['routes.php', '<?php\nuse Cake\\Routing\\RouteBuilder;', 'Cake\\Routing'],
  ['app.ts', "import Hapi from '@hapi/hapi'", '@hapi/hapi'],
])('%s: %s', (path, text, maker) => {
  expect(unreadIn(path, text)).toBe(maker)
})

test('what a framework reads is not called unread, whoever adds it', () => {
  const style = braces()
  const sanic = 'import os\nfrom sanic import Sanic, response\n'
  expect(unreadIn('app.py', sanic, [])).toBe('sanic')
  expect(
    unreadIn('app.py', sanic, [{ style, uses: /^from\s+sanic\s+import\s+.*\bSanic\b/m }]),
  ).toBeUndefined()
})
