/** How long some work keeps the processor, in milliseconds. The clock of a busy machine counts the work of others. */
export function processorTime(work: () => void): number {
  const before = process.cpuUsage()
  work()
  const { user, system } = process.cpuUsage(before)
  return (user + system) / 1000
}
