/** The product's own site: its download page, its documentation and the plans of the hosted service. */
export const officialSiteDomain = 'korrindal.example'

/** An address on the official site. */
export const onOfficialSite = (path: string) => `https://${officialSiteDomain}${path}`
