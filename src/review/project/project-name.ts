/** The name of its folder, on every system. */
export const projectName = (root: string): string => root.split(/[/\\]/).findLast(Boolean) ?? root
