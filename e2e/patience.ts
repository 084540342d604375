/** Only ends what hangs: a busy machine takes many times as long as a quiet one. */
export const patienceMs = 120_000
