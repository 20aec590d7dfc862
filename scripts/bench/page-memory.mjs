/** In megabytes, what the largest process of a page has for itself; every window has a process of its own. */
export async function measureMemory(page) {
  const session = await page.context().browser().newBrowserCDPSession()
  const { processInfo } = await session.send('SystemInfo.getProcessInfo')
  const pages = new Set(processInfo.filter(({ type }) => type === 'renderer').map(({ id }) => id))
  const events = []
  session.on('Tracing.dataCollected', ({ value }) => events.push(...value))
  const complete = new Promise((resolve) => session.once('Tracing.tracingComplete', resolve))
  const includedCategories = ['disabled-by-default-memory-infra']
  await session.send('Tracing.start', { traceConfig: { includedCategories, memoryDumpConfig: { triggers: [] } } })
  await session.send('Tracing.requestMemoryDump', { levelOfDetail: 'light' })
  await session.send('Tracing.end')
  await complete
  await session.detach()
  const sizes = events.flatMap(({ pid, args }) => {
    const size = args?.dumps?.process_totals?.private_footprint_bytes
    return size && pages.has(pid) ? Number.parseInt(size, 16) / 2 ** 20 : []
  })
  return Math.max(...sizes)
}
