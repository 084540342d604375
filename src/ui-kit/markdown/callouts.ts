/** What a quote can be instead. Its style names it, in words that the page gives it. */
export const callouts = ['note', 'tip', 'important', 'warning', 'caution'] as const
