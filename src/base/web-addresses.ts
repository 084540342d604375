import { config, homepage } from '../../package.json'

/**
 * The product's own site, with its download page, its documentation and the plans of the hosted service. There is none
 * until package.json names it as `homepage`.
 */
export const officialSiteDomain = homepage ? new URL(homepage).hostname : undefined

/** An address on the official site. */
export const onOfficialSite = (path: string): string | undefined =>
  officialSiteDomain && `https://${officialSiteDomain}${path}`

/** Where the interactive reference is offered for one's own server. */
export const selfHostPageUrl = onOfficialSite('/self-host')

/** The service that publishes documentation, where package.json names one. */
export const builtInCloud: string = config.cloud

/** Where the project's own code is, and where its packages are found, once package.json names them. */
export const organizationPage: string = config.organization
export const packageSearchPage = config.packageSearch && `${config.packageSearch}?q=%40korrindal`
export const packageRegistryHost = packageSearchPage && new URL(packageSearchPage).hostname
