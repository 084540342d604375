/**
 * Providers whose model refused tools of its own format, by address and model: they are asked in words from then on.
 * Another model behind the same address may take them.
 */
export const nativeToolsUnsupported = new Set<string>()
