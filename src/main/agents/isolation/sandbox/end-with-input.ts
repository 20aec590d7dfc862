import { randomUUID } from 'node:crypto'

// A process in the sandbox does not end with the `sbx` that started it, but its input does. The variable finds what the
// program has started, also in process groups of its own. A process that is just being started has none for a moment.
const SCRIPT = `
exec 3<&0
IVRA_SERVER=$0 "$@" 3<&- &
server=$!
trap 'kill "$server"' TERM
{ while read -r line; do :; done <&3; kill "$server"; } 2> /dev/null &
watcher=$!
wait "$server"
wait "$server"
code=$?
for pass in 1 2 3; do
  for file in $(grep -ls "IVRA_SERVER=$0" /proc/[0-9]*/environ); do
    process=\${file#/proc/}
    kill -9 "\${process%/environ}"
  done
  sleep 0.1
done
kill "$watcher" 2> /dev/null
exit "$code"`

/** A command for Linux that runs the given one until its input is closed, and then ends everything that it has started. */
export const endWithInput = (command: string[]): string[] => ['sh', '-c', SCRIPT, randomUUID(), ...command]
