const onlyForeign = /^[^\p{ASCII}\p{Script=Latin}]+$/u

/**
 * The name of a pressed key in small letters. A keyboard of another script gives its commands by the place of the key,
 * as every program does there: what is Ctrl+S elsewhere is Ctrl+Ы on a Russian one.
 */
export function pressedKey({ key = '', code = '' }: { key?: string; code?: string }): string {
  const place = /^(?:Key|Digit)(.)$/.exec(code)?.[1] ?? (code === 'Comma' ? ',' : undefined)
  return (place && onlyForeign.test(key) ? place : key).toLowerCase()
}
