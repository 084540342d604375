// Component tests run in jsdom, which has no database.
if (typeof window !== 'undefined') await import('fake-indexeddb/auto')
