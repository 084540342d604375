// Packages and conventions that make routes in ways that nobody here reads: whoever scans such a program is told.

const imported = (names: string) => new RegExp(`(?:from\\s*|require\\(\\s*)['"](${names})(?:/[\\w/-]+)?['"]`)

const packages = imported(
  '@ts-rest/(?:next|serverless)|@trpc/server|@orpc/server|@hapi/hapi|restify|polka|@feathersjs/(?:koa|express)|@strapi/strapi|moleculer-web|find-my-way|itty-router|@adonisjs/core/services/router|@ioc:Adonis/Core/Route',
)

const others =
  /^import (?:static )?(io\.javalin|io\.vertx\.ext\.web\.Router(?=;)|spark\.Spark|io\.helidon\.webserver|ratpack|play\.mvc)\b/m

/** Files whose place is their address. */
const places: [name: string, path: RegExp, text: RegExp][] = [
  ['SvelteKit', /(?:^|\/)\+server\.[jt]s$/, /\bexport\b/],
  ['Nuxt', /(?:^|\/)server\/(?:api|routes)\/.*\.[jt]s$/, /\b(?:define|event)\w*Handler\b/],
  [
    'Remix',
    /(?:^|\/)app\/routes\/.*\.[jt]s$/,
    /\bexport\s+(?:const|async\s+function|function)\s+(?:loader|action)\b/,
  ],
  ['Astro', /(?:^|\/)src\/pages\/.*\.[jt]s$/, /\bAPIRoute\b/],
]

/** What makes routes in this file that are not read. */
export function unreadIn(path: string, text: string): string | undefined {
  const place = places.find(([, where, what]) => where.test(path) && what.test(text))
  return place?.[0] ?? (packages.exec(text) ?? others.exec(text))?.slice(1).find(Boolean)
}
