/** What a header calls "text/XML; charset=utf-8" is text/xml. */
export const mediaTypeOf = (contentType: string): string => contentType.split(';', 1)[0]!.trim().toLowerCase()

/** "application/problem+json" is JSON, a text with a value on each line is not. */
export const isJsonType = (contentType: string): boolean => /[/+]json$/.test(mediaTypeOf(contentType))

/** NDJSON, and what others call it. */
export const isJsonLines = (contentType: string): boolean =>
  /(?:ndjson|jsonl|json-?lines|json-seq)$/.test(mediaTypeOf(contentType))
