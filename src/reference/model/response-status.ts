/** "200" before "404"; "default" last. */
export function compareStatus(a: string, b: string): number {
  if (a === 'default' || b === 'default') return Number(a === 'default') - Number(b === 'default')
  const difference = Number(a) - Number(b)
  // "4XX" is not a number, so it is compared as text and lands after "404".
  return Number.isFinite(difference) ? difference : a.localeCompare(b)
}

export function statusKind(status: string): 'success' | 'error' | 'default' {
  if (status.startsWith('2')) return 'success'
  // "302" is neither, so it shares the kind of "default".
  return /^[45]/.test(status) ? 'error' : 'default'
}
