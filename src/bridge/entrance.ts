/** Holds the key that lets our own window in, until its page has read it. */
export const entranceCookie = 'korrindal-enter'
