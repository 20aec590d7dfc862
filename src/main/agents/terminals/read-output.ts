import { readSync } from 'node:fs'
import { StringDecoder } from 'node:string_decoder'
import type { ReadStream } from 'node:tty'
import type { IPty } from '@lydell/node-pty'

/** More than the kernel holds back. What comes after it was written by processes that outlive the program. */
const MAX_UNREAD_BYTES = 1024 * 1024

/**
 * Delivers all output before node-pty reports the exit. By itself, it loses what is unread when its socket closes: libuv
 * takes a short read from a hung-up pseudo-terminal for the end, and node-pty waits no longer than 200 ms.
 */
export function readOutput(pty: IPty, onText: (text: string) => void): void {
  // On Windows, node-pty waits until no more output comes.
  if (process.platform === 'win32') return void pty.onData(onText)
  const { _socket: socket, fd } = pty as IPty & { _socket: ReadStream; fd: number }
  // Bytes, so that a character may begin in the socket's output and end in the rest.
  socket.setEncoding('latin1')
  const decoder = new StringDecoder('utf8')
  pty.onData((bytes) => onText(decoder.write(Buffer.from(bytes, 'latin1'))))

  const destroy = socket.destroy.bind(socket)
  socket.destroy = (error) => {
    socket.destroy = destroy
    while (socket.read() !== null);
    for (const chunk of readRest(fd)) onText(decoder.write(chunk))
    return destroy(error)
  }
}

function* readRest(fd: number): Generator<Buffer> {
  const buffer = Buffer.alloc(64 * 1024)
  try {
    for (let total = 0, length = 1; length > 0 && total < MAX_UNREAD_BYTES; total += length) {
      length = readSync(fd, buffer)
      yield buffer.subarray(0, length)
    }
  } catch {} // EIO at the end, or EAGAIN while a process in the background keeps the terminal open.
}
