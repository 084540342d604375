/** A text of each format that JSON Schema knows and readers recognise. */
export const formatSamples: ReadonlyMap<unknown, string> = new Map([
  ['date', '2025-01-01'],
  ['date-time', '2025-01-01T00:00:00Z'],
  ['time', '00:00:00Z'],
  ['duration', 'P1D'],
  ['email', 'user@example.com'],
  ['uri', 'https://example.com'],
  ['url', 'https://example.com'],
  ['uri-reference', 'https://example.com'],
  ['uuid', '00000000-0000-0000-0000-000000000000'],
  ['hostname', 'example.com'],
  ['ipv4', '192.0.2.1'],
  ['ipv6', '2001:db8::1'],
])
