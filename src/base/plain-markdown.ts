/** What somebody wrote with marks, for places that show none: "The `id` of a **pet**" is "The id of a pet". */
export const plainMarkdown = (text: string): string =>
  text.replace(/`+|\*\*|\[([^\][\n]{1,200})\]\([^()\s]{1,500}\)/g, (_, linked = '') => linked)
