/**
 * The server frameworks that the scan understands, in the order in which they are shown. Whoever adds one here is told
 * by the type checker what else it needs: its sign (`codescan/frameworks/catalogs.ts`) and what reads it
 * (`source-code/frameworks/frameworks.ts`).
 */
export const serverFrameworks = {
  express: { language: 'javascript', label: 'Express' },
  fastify: { language: 'javascript', label: 'Fastify' },
  nest: { language: 'javascript', label: 'NestJS' },
  hono: { language: 'javascript', label: 'Hono' },
  koa: { language: 'javascript', label: 'Koa' },
  nextjs: { language: 'javascript', label: 'Next.js' },
  nuxt: { language: 'javascript', label: 'Nuxt' },
  sveltekit: { language: 'javascript', label: 'SvelteKit' },
  remix: { language: 'javascript', label: 'Remix' },
  elysia: { language: 'javascript', label: 'Elysia' },
  effect: { language: 'javascript', label: 'Effect' },
  fastapi: { language: 'python', label: 'FastAPI' },
  flask: { language: 'python', label: 'Flask' },
  djangorestframework: { language: 'python', label: 'Django REST' },
  starlette: { language: 'python', label: 'Starlette' },
  aiohttp: { language: 'python', label: 'aiohttp' },
  gin: { language: 'go', label: 'Gin' },
  chi: { language: 'go', label: 'Chi' },
  nethttp: { language: 'go', label: 'net/http' },
  gorillamux: { language: 'go', label: 'Gorilla mux' },
  echo: { language: 'go', label: 'Echo' },
  fiber: { language: 'go', label: 'Fiber' },
  iris: { language: 'go', label: 'Iris' },
  huma: { language: 'go', label: 'Huma' },
  spring: { language: 'java', label: 'Spring', project: 'Spring Boot' },
  jaxrs: { language: 'java', label: 'JAX-RS' },
  micronaut: { language: 'java', label: 'Micronaut' },
  aspnet: { language: 'csharp', label: 'ASP.NET', project: 'ASP.NET Core' },
  fastendpoints: { language: 'csharp', label: 'FastEndpoints' },
  axum: { language: 'rust', label: 'Axum' },
  actix: { language: 'rust', label: 'Actix-Web' },
  rocket: { language: 'rust', label: 'Rocket' },
  laravel: { language: 'php', label: 'Laravel' },
  symfony: { language: 'php', label: 'Symfony' },
  slim: { language: 'php', label: 'Slim' },
  nextcloud: { language: 'php', label: 'Nextcloud' },
} as const satisfies Record<string, ServerFramework>

/**
 * The shape that each entry above is checked against. Since the check is made with satisfies, the
 * entries keep their exact keys and values and are not widened to this type.
 */
interface ServerFramework {
  /**
   * TypeScript has no value of its own: its frameworks are entered under javascript.
   */
  language: 'javascript' | 'python' | 'go' | 'java' | 'csharp' | 'rust' | 'php'
  label: string
  /** What a project that uses it calls it, where that differs. */
  project?: string
}

/**
 * The union of the exact keys, such as 'express' or 'gin'. Annotating the table as a
 * Record<string, ServerFramework> would turn this into plain string, and a misspelt id would no
 * longer be an error.
 */
export type FrameworkId = keyof typeof serverFrameworks

/**
 * Filters the ids without reordering them, so each language keeps the order of the table. It reads
 * frameworkIds when called, not when defined, which is why it can stand above it.
 */
const of = (language: ServerFramework['language']): FrameworkId[] =>
  frameworkIds.filter((id) => serverFrameworks[id].language === language)

/**
 * Must be set before frameworksByLanguage below, whose calls of the filter run while the module
 * loads. Object.keys gives the ids in the order in which they are written.
 */
export const frameworkIds = Object.keys(serverFrameworks) as FrameworkId[]

/**
 * Derived from the table, so a new entry shows up here by itself; a new language needs its own
 * line. typescript and javascript hold equal lists, but two separate arrays.
 */
export const frameworksByLanguage = {
  typescript: of('javascript'),
  javascript: of('javascript'),
  python: of('python'),
  go: of('go'),
  java: of('java'),
  csharp: of('csharp'),
  rust: of('rust'),
  php: of('php'),
}
