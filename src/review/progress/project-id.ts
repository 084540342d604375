/** The records of a project are kept like those of a document. */
export const projectId = (root: string): string => `project:${encodeURIComponent(root)}`
