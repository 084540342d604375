const units = ['B', 'KB', 'MB', 'GB', 'TB']

/** The size of a file as file managers write it: 2 KB, 1.5 MB, 150 MB. */
export function formatByteSize(bytes: number): string {
  if (!(bytes >= 0 && bytes < Number.POSITIVE_INFINITY)) return '0 B'
  let amount = bytes
  let unit = 0
  for (; amount >= 1024 && unit < units.length - 1; unit++) amount /= 1024
  const precise = unit >= 2 && amount < 100
  return `${precise ? Math.round(amount * 10) / 10 : Math.round(amount)} ${units[unit]}`
}
