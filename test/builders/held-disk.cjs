// Loaded into the program's Node processes: file calls below HELD_DISK wait while a file "<HELD_DISK>.away" exists.
const fs = require('node:fs')
const { syncBuiltinESMExports } = require('node:module')
const { setTimeout } = require('node:timers/promises')

const disk = process.env.HELD_DISK ?? ''
const { existsSync, statfs } = fs
const isHeld = (path) => `${path}/`.startsWith(`${disk}/`) && existsSync(`${disk}.away`)
const cell = new Int32Array(new SharedArrayBuffer(4))

for (const [name, call] of Object.entries(fs)) {
  if (!name.endsWith('Sync')) continue
  const held = (path, ...rest) => {
    while (isHeld(path)) Atomics.wait(cell, 0, 0, 50)
    return call(path, ...rest)
  }
  fs[name] = Object.assign(held, call)
}
for (const [name, call] of Object.entries(fs.promises)) {
  if (typeof call !== 'function') continue
  fs.promises[name] = async (path, ...rest) => {
    while (isHeld(path)) await setTimeout(50)
    return call(path, ...rest)
  }
}
fs.statfs = async (path, answer) => {
  while (isHeld(path)) await setTimeout(50)
  statfs(path, answer)
}
syncBuiltinESMExports()
