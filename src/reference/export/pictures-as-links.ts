/**
 * Clean HTML for a page that somebody opens elsewhere: a picture would tell its server who reads what, so its reader gets
 * a link to it. Where it stood in a link, its words are left.
 */
export function picturesAsLinks(html: string): string {
  if (!html.includes('<img')) return html
  // What is in a template loads nothing.
  const page = document.createElement('template')
  page.innerHTML = html
  for (const picture of page.content.querySelectorAll('img')) {
    const { src, alt } = picture
    if (!/^https?:/i.test(src)) continue
    const words = alt || new URL(src).host
    const link = document.createElement('a')
    Object.assign(link, {
      href: src,
      target: '_blank',
      rel: 'noopener noreferrer',
      textContent: `🖼 ${words}`,
    })
    picture.replaceWith(picture.closest('a') ? words : link)
  }
  return page.innerHTML
}
