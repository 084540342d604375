import createDOMPurify, { type DOMPurify } from 'dompurify'

/** Elements that a text may use for its own formatting. Any other tag is shown as the text that it is. */
const formatting = new Set(
  (
    'a abbr b blockquote br code dd del details div dl dt em h1 h2 h3 h4 h5 h6 hr i img ins kbd li mark ol p pre ' +
    'q s samp small span strong sub summary sup table tbody td tfoot th thead tr u ul var'
  ).split(' '),
)
const attributes =
  'align alt checked colspan data-tip dir disabled height href lang open rowspan src start title type width'.split(
    ' ',
  )

/** Stands for HTML of our own making, which goes in after everything else was cleaned. */
const slotTag = 'kr-slot'
export const slot = (index: number): string => `<${slotTag}>${index}</${slotTag}>`
const slots = new RegExp(`<${slotTag}>(\\d+)</${slotTag}>`, 'g')

/** Raw HTML with every tag that is no formatting turned into text; comments stay, to be removed. */
export const onlyFormatting = (html: string): string =>
  html.replace(/<(?!!--)(\/?)([\w:-]*)/g, (tag, slash: string, name: string) =>
    formatting.has(name.toLowerCase()) ? tag : `&lt;${slash}${name}`,
  )

let purifier: DOMPurify | undefined

function createPurifier(): DOMPurify {
  const purify = createDOMPurify(window)
  purify.setConfig({
    ALLOWED_TAGS: [...formatting, 'input', slotTag],
    ALLOWED_ATTR: attributes,
    ALLOWED_URI_REGEXP: /^(?:(?:https?|mailto):|[^a-z]|[a-z+.-]+(?:[^a-z+.\-:]|$))/i,
    ALLOW_DATA_ATTR: false,
    ALLOW_ARIA_ATTR: false,
  })
  purify.addHook('afterSanitizeAttributes', (element) => {
    const address = element.tagName === 'A' ? element.getAttribute('href') : null
    // Whoever wrote the text had pages beside it; here there are none.
    const leadsNowhere = address && !address.startsWith('#') && !URL.canParse(address)
    if (leadsNowhere) element.removeAttribute('href')
    else if (address && !address.startsWith('#')) {
      element.setAttribute('target', '_blank')
      element.setAttribute('rel', 'noopener noreferrer')
    }
    // The box of a task is named by the task.
    if (element.tagName === 'INPUT') {
      element.setAttribute('aria-label', element.nextSibling?.textContent?.trim() ?? '')
    }
    if (element.tagName === 'IMG') {
      const text = element.getAttribute('alt') ?? ''
      // Nor are there pictures: a reader gets the words that stand for one.
      if (!URL.canParse(element.getAttribute('src') ?? '')) {
        const words = element.ownerDocument.createElement('i')
        words.textContent = text
        return element.replaceWith(words)
      }
      element.setAttribute('alt', text)
      element.setAttribute('loading', 'lazy')
      element.setAttribute('referrerpolicy', 'no-referrer')
    }
  })
  return purify
}

/** No scripts, styles, ids, classes or forms; links lead to http, https, mailto or a heading. */
export function safeHtml(html: string, ownHtml: string[]): string {
  purifier ??= createPurifier()
  return purifier.sanitize(html).replace(slots, (_, index: string) => ownHtml[Number(index)] ?? '')
}
