import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { waitAtMost } from '../../common/time/wait-at-most.ts';
import { projectDir } from '../../scripts/folders.ts';
import type { RuntimeProcess } from '../../tests/support/runtime-process.ts';

/**
 * Asks again five milliseconds after each answer. A line on its input makes it tell the longest wait since the last.
 * Where Linux tells it, the time for which the runtime and it were ready but had no processor is taken off, so that a
 * busy machine measures the same.
 */
const caller = `
  const [port, token, pid] = process.argv.slice(1);
  const socket = new (require('ws'))('ws://127.0.0.1:' + port + '/ws');
  const unserved = () => {
    try {
      const nanoseconds = (id) => Number(require('fs').readFileSync('/proc/' + id + '/schedstat', 'utf8').split(' ')[1]);
      return (nanoseconds(pid) + nanoseconds('self')) / 1e6;
    } catch { return 0; }
  };
  let longest = 0, sentAt = 0, isAsked = false;
  const ask = () => { sentAt = performance.now() - unserved(); socket.send('{"id":1,"method":"settings.get"}'); };
  socket.on('open', () => { socket.send(JSON.stringify({ protocol: 1, token })); ask(); });
  socket.on('message', (text) => {
    if (JSON.parse(text).id !== 1) return;
    longest = Math.max(longest, performance.now() - unserved() - sentAt);
    if (isAsked) { console.log(longest); longest = 0; isAsked = false; }
    setTimeout(ask, 5);
  });
  process.stdin.on('data', () => { isAsked = true; });`;

/** A small client in a process of its own, so that nothing but the runtime keeps it waiting. */
export class AnswerWatch {
  readonly #child: ChildProcessWithoutNullStreams;

  constructor({ port, token, child }: RuntimeProcess) {
    const args = ['--input-type=commonjs', '-e', caller, String(port), token, String(child.pid)];
    this.#child = spawn(process.execPath, args, { cwd: projectDir });
  }

  /** The longest wait since this was asked last; nothing when no answer comes in that time. */
  async longest(withinMs: number): Promise<number | undefined> {
    const lines = createInterface(this.#child.stdout);
    let longest: number | undefined;
    const told = new Promise<void>((resolve) => lines.once('line', (line) => resolve(void (longest = Number(line)))));
    this.#child.stdin.write('\n');
    await waitAtMost(withinMs, told);
    lines.close();
    return longest;
  }

  stop(): void {
    this.#child.kill();
  }
}
