// Stands in the built host for a package that only downloads of browsers need.
export const ProxyAgent = undefined
