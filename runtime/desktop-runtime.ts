// The entry of a runtime under the desktop app, which talks with it over the channel of the fork.

import { homedir } from 'node:os';
import type { ToRuntime } from '../common/desktop/port-messages.ts';
import { PortCarrier } from '../machine/ports/port-carrier.ts';
import { outsideOf } from './outside/outside.ts';
import { DesktopChild } from './start/desktop-child.ts';

/** The desktop waits no longer either. */
const stopMs = 8_000;

export function runForDesktop(installDir: string): Promise<void> {
  process.title = 'ostrel-runtime';
  const carrier = new PortCarrier((carried) => process.connected && process.send?.(carried, undefined, {}, () => {}));
  const child = new DesktopChild({
    installDir,
    outside: outsideOf(process.env, homedir()),
    send: (message) => carrier.post(message),
  });

  const stop = (reason: string) => {
    setTimeout(() => process.exit(1), stopMs);
    child.stop(reason).finally(() => process.exit(0));
  };
  // A desktop process that crashed or was killed sends no word.
  process.once('disconnect', () => stop('desktop gone'));
  // Ctrl+C in a terminal reaches this process too, but the desktop process decides.
  process.on('SIGINT', () => {});
  process.once('SIGTERM', () => stop('signal'));

  return new Promise((_, reject) => {
    process.on('message', (carried) =>
      carrier.receive(carried, (said, port) => {
        const message = said as ToRuntime;
        if (message.type === 'shutdown') stop(message.reason);
        else child.hear(message, port).catch(reject);
      }),
    );
  });
}
