const nodeFrameworks = ['express', 'fastify', 'nest', 'hono', 'koa', 'nextjs', 'elysia']

/** The server frameworks that the scan understands, in the order in which they are shown. */
export const frameworksByLanguage = {
  typescript: nodeFrameworks,
  javascript: nodeFrameworks,
  python: ['fastapi', 'flask', 'djangorestframework', 'starlette'],
  go: ['gin', 'chi', 'nethttp', 'gorillamux', 'echo', 'fiber'],
  java: ['spring', 'jaxrs', 'micronaut'],
  csharp: ['aspnet', 'fastendpoints'],
  rust: ['axum', 'actix', 'rocket'],
  php: ['laravel', 'symfony', 'slim'],
}
