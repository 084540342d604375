const settings =
  /(?:^|\/)(?:package\.json|deno\.jsonc?|import_map\.json|tsoa\.json|[tj]sconfig[\w.-]*\.json|go\.mod|Cargo\.toml|pyproject\.toml|requirements\.txt|Pipfile|composer\.json|pom\.xml|(?:[a-z]+-)?web(?:-ext)?\.xml|META-INF\/application\.xml|WEB-INF\/(?:[\w-]+\/)*[\w.-]+\.xml|appinfo\/info\.xml|server\.xml|jetty[\w-]*\.xml|(?:webapps|contexts)\/[\w.-]+\.xml|(?:[\w-]*security[\w-]*|security\/[\w-]+|applicationContext[\w-]*|[\w-]*cxf[\w-]*|spring-context|beans)\.xml|weblogic\.xml|src\/main\/resources\/(?:(?!i18n|mappers?|mybatis)[\w.-]+\/)*(?!log4j|logback)[\w.-]+(?<!mapper|dao)\.xml|src\/main\/resources\/(?:[\w-]+\/)*openapi-conf\w*\.ya?ml|shiro\.ini|(?:application|bootstrap)(?:-[\w-]+)?\.(?:properties|ya?ml)|src\/main\/resources\/(?:(?:config(?:urations?|s)?|shared)\/)?(?!messages|i18n|log4j)[\w.-]+\.(?:properties|ya?ml)|src\/main\/(?:docker|dist|conf(?:ig)?)\/[\w.-]+\.ya?ml|(?:config|serverless)\.ya?ml|routes\.json|(?:\.?env[.-](?:example|sample|template|dist|defaults?)|\.?(?:example|sample|template|defaults?)\.env)|config\/(?:default|base|dev(?:elopment)?|prod(?:uction)?)\.(?:json5?|ya?ml)|conf\/[\w.-]+\.ya?ml|config\/(?:[\w-]+\/)*api_(?:platform|resources?)\/(?:[\w-]+\/)*[\w-]+\.(?:xml|ya?ml)|config\/(?:[\w-]+\/)*[\w-]*rout(?:es|ing)[\w-]*(?:\/[\w.-]+)*\.xml|config\/(?:[\w-]+\/)*(?:[\w-]*rout(?:es|ing)[\w-]*(?:\/[\w.-]+)*|security|services|parameters|packages\/[\w-]+|serializ(?:er|ation)(?:\/[\w.-]+)*)\.ya?ml|(?:settings|build)\.gradle(?:\.kts)?|[\w.-]+\.prisma|database\/schema\/\w+-schema\.(?:sql|dump)|appsettings\.json|Configuration\/App\.json|[\w.-]+\.csproj|Directory\.Build\.props)$/

/** What is told to a server may stand at the top of a project, under the name of the program. */
const ofServer = /^[\w-]+\.xml$/

/** Example settings, such as `.env.example`, which installations copy. */
const isExampleOfSettings = (path: string): boolean => /(?:^|\/)(?:\.?env[.-]\w+|\.?\w+\.env)$/.test(path)

/** Files that tools read, and that say what names in the code mean. */
export const isSettingsFile = (path: string): boolean => settings.test(path) || ofServer.test(path)

/** What such examples say of a setting that installations have to choose. */
export function saidInExamples(files: ReadonlyMap<string, string>, name: string): string | undefined {
  if (!/^\w+$/.test(name)) return undefined
  const line = new RegExp(`^(?:export )?${name}=(?:"([^"\\n]+)"|'([^'\\n]+)'|([^"'\\s#]+))`, 'm')
  for (const [path, source] of files) {
    const said = isExampleOfSettings(path) ? line.exec(source)?.slice(1).find(Boolean) : undefined
    if (said) return said
  }
  return undefined
}
