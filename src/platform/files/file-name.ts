/** A name that every file system takes; "export" when nothing is left of it. */
export function sanitizeFileName(name: string): string {
  return (
    name
      .trim()
      .replace(/[\\/:*?"<>|]+/g, '-')
      .replace(/\s+/g, '_')
      .replace(/-+/g, '-')
      .replace(/^[-.]+|[-.]+$/g, '') || 'export'
  )
}
