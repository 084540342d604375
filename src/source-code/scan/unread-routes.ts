import { serverFrameworks } from '../../codescan/model/frameworks'
import type { Framework } from '../frameworks/framework'
import { frameworks } from '../frameworks/frameworks'
import { type LanguageId, languageOf } from '../languages/languages'

// Packages and conventions that make routes in ways that the scan can't read: it reports programs that use them. What a
// framework of ours says that it uses is read, and needs no change here.

const imported = (names: string) => new RegExp(`(?:from\\s*|require\\(\\s*)['"](${names})(?:/[\\w/-]+)?['"]`)

const packages = imported(
  '@ts-rest/(?:next|serverless)|@trpc/server|@orpc/server/(?:fetch|node|fastify|ws)|@hapi/hapi|express-zod-api|restify|polka|@feathersjs/koa|@strapi/strapi|moleculer-web|find-my-way|itty-router|@adonisjs/core/services/router|@ioc:Adonis/Core/Route',
)

const others =
  /^import (?:static )?(io\.javalin|io\.vertx\.ext\.web\.Router(?=;)|spark\.Spark|io\.helidon\.webserver|ratpack|play\.mvc|com\.linecorp\.armeria\.server)\b/m

/** What a program writes for a server of Java itself, beside or without a framework. */
const ofServlets = /^[^*/\n]*\bclass\s+\w+\s+extends\s+(HttpServlet)\b/m

const ofGo =
  /^[ \t]*(?:import\s+)?(?:\w+\s+)?"(github\.com\/(?:beego\/beego(?:\/v\d+\/server\/web)?|astaxie\/beego|emicklei\/go-restful|uptrace\/bunrouter|dimfeld\/httptreemux|cloudwego\/hertz\/pkg\/app\/server|kataras\/iris(?:\/v\d+)?\/mvc|flamego\/flamego|fasthttp\/router|gogf\/gf\/v2\/net\/ghttp|zeromicro\/go-zero\/rest|go-kratos\/kratos\/v2\/transport\/http)|gopkg\.in\/macaron\.v1|gofr\.dev\/pkg\/gofr|go\.sia\.tech\/jape)(?:\/v\d+)?"/m

/** A gateway needs generated code, which clients import, too: where the project has that code, it is read. */
const ofGateway =
  /"github\.com\/grpc-ecosystem\/(grpc-gateway)\/(?:v\d+\/)?runtime".*?\b(?!http\.)\w+\.NewServeMux\(/s

/** The package's other parts are for programs of any kind. */
const ofGimlet = /"github\.com\/evergreen-ci\/(gimlet)".*?\bgimlet\.NewApp\(/s

/** A class of the program decides for each request which controller answers. */
const ofNet = /\.(MapDynamicControllerRoute)</

const ofRust =
  /^[ \t]*(?:pub )?use (poem(?:_openapi)?|salvo|warp|tide|gotham|rouille|ntex|dropshot|trillium)::/m

const ofPython =
  /^(?:from|import) (tornado\.web|sanic|bottle|falcon|litestar|cherrypy|robyn|blacksheep|pyramid\.config)\b/m

const ofPhp =
  /^[ \t]*use \\?(Cake\\Routing|CodeIgniter\\Router|FastRoute|Flarum\\Http|Laminas\\Router|League\\Route|Mezzio|Phalcon\\Mvc|yii\\(?:web|rest))\\/m

const makers: Record<LanguageId, readonly RegExp[]> = {
  javascript: [packages],
  java: [others, ofServlets],
  go: [ofGo, ofGateway, ofGimlet],
  csharp: [ofNet],
  rust: [ofRust],
  python: [ofPython],
  php: [ofPhp],
}

/** Files whose place is their address. Others have the same places: those that we read are known by their names. */
const places: [name: string, path: RegExp, text: RegExp][] = [
  ['Astro', /(?:^|\/)src\/pages\/.*\.[jt]s$/, /\bAPIRoute\b/],
]
const labels = new Set<string>(Object.values(serverFrameworks).map(({ label }) => label))

/** Languages that are not read, though programs mix them with others that are. */
const languages: [name: string, path: RegExp][] = [
  ['Groovy', /\.groovy$/],
  ['Kotlin', /\.kt$/],
]
const answers = /^(?:@(?:Rest)?Controller\b|@Path\(|import io\.ktor\.server\.routing\b)/m

/** Whether a file may make routes, though it is no source code that we follow. */
export const mayAnswer = (path: string): boolean => languages.some(([, of]) => of.test(path))

/** What makes routes in this file that are not read. */
export function unreadIn(
  path: string,
  text: string,
  read: readonly Framework[] = Object.values(frameworks),
): string | undefined {
  const place = places.find(([name, where, what]) => !labels.has(name) && where.test(path) && what.test(text))
  if (place) return place[0]
  const language = languageOf(path)?.id
  const other = !language && languages.find(([, of]) => of.test(path) && answers.test(text))
  if (other) return other[0]
  // What isn't read runs where Java does.
  for (const one of makers[language ?? 'java']) {
    const found = one.exec(text)
    if (found && !read.some(({ uses }) => uses?.test(lineAt(text, found.index)))) return found[1]
  }
  return undefined
}

/** The line that ends first after this position: an expression may begin with the line break before it. */
const lineAt = (text: string, at: number): string => {
  const [start, end] = [text.lastIndexOf('\n', at - 1) + 1, text.indexOf('\n', at)]
  return text.slice(start, end < 0 ? undefined : end)
}
