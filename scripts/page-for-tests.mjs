// Component tests run in jsdom, which has no database and lays nothing out.
if (typeof window !== 'undefined') {
  await import('fake-indexeddb/auto')
  window.ResizeObserver = class {
    observe() {}
    unobserve() {}
    disconnect() {}
  }
}
