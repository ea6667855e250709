import { fork } from 'node:child_process';
import { PortCarrier } from '../../../machine/ports/port-carrier.ts';
import type { RuntimeChild, RuntimeOptions } from '../shell.ts';

/** The build makes a compile cache for it. */
export const heapLimit = '--max-old-space-size=512';

/** The runtime as a Node process of its own, on this process's Node. */
export function startRuntimeChild({ module, env, onOutput }: RuntimeOptions): RuntimeChild {
  const child = fork(module, [], {
    env,
    execArgv: [heapLimit],
    serialization: 'advanced',
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
  });
  // A child that has just ended takes no more; its end is told by itself.
  const carrier = new PortCarrier((carried) => child.connected && child.send(carried, () => {}));
  for (const stream of [child.stdout, child.stderr]) stream?.setEncoding('utf8').on('data', onOutput);

  return {
    pid: child.pid,
    post: (message, port) => carrier.post(message, port),
    onMessage: (listener) => void child.on('message', (carried) => carrier.receive(carried, listener)),
    onExit(listener) {
      let ended = false;
      const end = (code: number | null) => {
        if (ended) return;
        ended = true;
        carrier.close();
        listener(code);
      };
      child.once('exit', end);
      // Without a process there is no exit.
      child.on('error', (error) => {
        onOutput(`${error.message}\n`);
        if (child.pid === undefined) end(null);
      });
    },
    kill: () => void child.kill('SIGKILL'),
  };
}
