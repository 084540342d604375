/*
 * Words a download's speed and remaining time for display.
 */
import { formatBytes } from '../../base/byte-size'

export const formatSpeed = (bytesPerSecond: number) => `${formatBytes(bytesPerSecond)}/s`

/** The two largest parts of a duration; nothing when it is unknown or over. */
export function formatRemainingTime(seconds: number | undefined): string {
  if (!seconds || !Number.isFinite(seconds) || seconds <= 0) return ''
  // Rounding comes before the split, so 59.6 becomes "1 min" and not "60 s".
  const whole = Math.round(seconds)
  const parts: [number, string][] = [
    [Math.floor(whole / 3600), 'h'],
    [Math.floor((whole % 3600) / 60), 'min'],
    [whole % 60, 's'],
  ]
  // Two neighbouring parts are cut out before zeros are dropped: 7205 gives 2 h and 0 min, hence
  // "2 h" without its 5 s.
  const first = parts.findIndex(([amount]) => amount > 0)
  return first === -1
    ? '0 s'
    : parts
        .slice(first, first + 2)
        .filter(([amount]) => amount > 0)
        .map(([amount, unit]) => `${amount} ${unit}`)
        .join(' ')
}
