/** 1 where text runs to the right, -1 where it runs to the left. */
export const readingDirection = (element: Element): 1 | -1 =>
  getComputedStyle(element).direction === 'rtl' ? -1 : 1

const mirrored: Record<string, string | undefined> = { ArrowLeft: 'ArrowRight', ArrowRight: 'ArrowLeft' }

/** What a pressed key means there: "right" leads on, as in English, also where that is to the left. */
export const readingKey = ({ key, currentTarget }: { key: string; currentTarget: EventTarget }): string => {
  const other = mirrored[key]
  return other && readingDirection(currentTarget as Element) < 0 ? other : key
}
