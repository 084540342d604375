/*
 * Checks which folder `programAround` names for a file, over one set of small package files for
 * Maven, .NET, scripts, Python and Rust. Each case puts these texts straight into the settings of
 * a new `Program` and asks for one file.
 */
import { expect, test } from 'vitest'
import { Program } from '../program/program'
import { programAround } from './program-around'

const pom = (name: string, ...needs: string[]) =>
  `<project><artifactId>${name}</artifactId><dependencies>${needs.map((one) => `<dependency><artifactId>${one}</artifactId></dependency>`).join('')}</dependencies></project>`
const csproj = (...needs: string[]) =>
  `<Project>${needs.map((one) => `<ProjectReference Include="..\\${one}\\${one}.csproj" />`).join('')}</Project>`

// `shop/core` is needed by `start`, through `web`, and by `tool`. As `start` is built of more
// parts, it claims `core` first. `readme.ts` lies in no package, so its program is the empty
// string.
test.each([
  ['shop/web/src/Cars.java', 'shop/start'],
  ['shop/core/src/Car.java', 'shop/start'],
  ['shop/tool/src/Tool.java', 'shop/tool'],
  ['Users/UsersController.cs', 'Api'],
  ['Jobs/Program.cs', 'Jobs'],
  ['pages/src/app.ts', 'pages'],
  ['api/src/app.ts', 'api'],
  ['shared/src/routes.ts', 'api'],
  ['store/src/lib.rs', 'server'],
  ['bills/app.py', 'bills'],
  ['readme.ts', ''],
])('%s belongs to the program in "%s"', (file, wanted) => {
  const program = new Program([], () => undefined)
  // `Api.Tests` and `Start` need `Api` as well. Both are dropped before needs are counted, or
  // `Api` would be no program of its own.
  const settings = {
    'shop/core/pom.xml': pom('core'),
    'shop/web/pom.xml': pom('web', 'core'),
    'shop/start/pom.xml': pom('start', 'web'),
    'shop/tool/pom.xml': pom('tool', 'core'),
    'Users/Users.csproj': csproj(),
    'Api/Api.csproj': csproj('Users'),
    'Api.Tests/Api.Tests.csproj': csproj('Api', 'Jobs'),
    'Jobs/Jobs.csproj': csproj(),
    'Start/Start.csproj': csproj('Api', 'Jobs').replace('>', ' Sdk="Aspire.AppHost.Sdk/13.1.0">'),
    'pages/package.json': '{}',
    'bills/requirements.txt': 'flask',
    'api/package.json': '{ "name": "api", "dependencies": { "@shop/shared": "workspace:*" } }',
    'shared/package.json': '{ "name": "@shop/shared" }',
    'server/Cargo.toml': '[package]\nname = "server"\n[dependencies]\nstore.workspace = true\n',
    'store/Cargo.toml': '[package]\nname = "store"\n',
  }
  for (const [path, text] of Object.entries(settings)) program.settings.set(path, text)
  expect(programAround(program, file)).toBe(wanted)
})
