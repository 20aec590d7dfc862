// @ts-check
// Each path on a disk that does not answer blocks a thread. This process has many of them, and starts no programs: with so
// many threads, each start would take twice as long.
const { statfs } = require('node:fs')

process.title = 'path-lookup'

// Node would wait for the disks that do not answer.
process.on('disconnect', () => process.kill(process.pid, 'SIGKILL'))
process.on('message', (/** @type {any} */ { id, path }) => {
  /** @param {any} error */
  const answer = (error) => process.send?.({ id, code: error?.code })
  try {
    // "stat" may answer from a cache for a minute after a network disk has gone away.
    statfs(path, answer)
  } catch (error) {
    answer(error)
  }
})
