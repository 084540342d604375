/** The file name of a new document: that of the project, or of its folder. */
export function scannedDocumentName(title: string | undefined, root: string): string {
  const own = title?.trim()
  const name =
    own && own !== 'Scanned API'
      ? own
          .replace(/^@[^/]*\//, '')
          .replace(/[^\w.-]+/g, '-')
          .replace(/^-+|-+$/g, '') || 'scanned-api'
      : /([^/\\]*)[/\\]*$/.exec(root)![1] || 'api-project'
  return `${name}.yaml`
}
