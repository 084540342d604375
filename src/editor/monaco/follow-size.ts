interface Sized {
  layout(size: { width: number; height: number }): void
}

/** Keeps an editor as large as its box; the answer ends that. */
export function followSize(box: HTMLElement, instance: Sized): () => void {
  const observer = new ResizeObserver(() => {
    const { clientWidth: width, clientHeight: height } = box
    // A hidden editor keeps its layout: wrapping a long text into no width would take seconds.
    if (width > 0 && height > 0) instance.layout({ width, height })
  })
  observer.observe(box)
  return () => observer.disconnect()
}
