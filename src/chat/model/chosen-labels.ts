/** What stands between the labels of several options in an answer: they may hold commas themselves. */
export const separatorOf = (options: readonly { label: string }[]): string =>
  options.some(({ label }) => label.includes(',')) ? '; ' : ', '
