// What was learnt of the models that answer, by address and model. Another model behind the same address may do more.

/** They refused tools of their own format, and are asked in words from then on. */
export const nativeToolsUnsupported = new Set<string>()

/** They refused a request as too long, and get shorter ones from then on. */
export const smallModels = new Set<string>()

export function forgetLimits(): void {
  nativeToolsUnsupported.clear()
  smallModels.clear()
}
