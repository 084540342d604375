const units = ['B', 'KB', 'MB', 'GB', 'TB']

/** 252 B, 1.5 KB, 150 MB */
export function formatBytes(bytes: number): string {
  if (!Number.isFinite(bytes) || bytes <= 0) return '0 B'
  let amount = bytes
  let unit = 0
  // What is rounded decides: 1,048,575 bytes are 1.0 MB and not 1024 KB.
  for (; Math.round(amount) >= 1024 && unit < units.length - 1; unit++) amount /= 1024
  return `${amount.toFixed(amount >= 99.95 || unit === 0 ? 0 : 1)} ${units[unit]}`
}
