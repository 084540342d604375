/** Many documents leave out the quotes: "1.10", where the parser sees the number 1.1. */
export function versionAsWritten(version: number, text: string): string {
  for (const [, , written] of text.matchAll(/(?<![\w$-])(["']?)version\1[ \t]*:[ \t]*([\d.]+)(?=\s|[,}]|$)/g))
    if (Number(written) === version) return written!
  return String(version)
}
