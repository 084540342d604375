const prompt = String.raw`(?:(?:PS )?[^\s"'{<]*[$>%❯]|[^\s"'{<]+#|➜.*?)[ \t]+(?=(?:sudo[ \t]+)?(?:\S*[\\/])?curl\b|export[ \t])`
const prompts = new RegExp(String.raw`^[ \t]*(?:${prompt}|>[ \t]+(?=--?[a-z]))`, 'gim')

/** Commands copied out of a terminal or a page in Markdown, without what stands around them there. */
export const withoutPrompts = (text: string): string =>
  text.replace(/^\s*`([^`]+)`\s*$/, '$1').replace(prompts, '')
