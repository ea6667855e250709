import { syncBuiltinESMExports } from 'node:module';
import os from 'node:os';
import { onTestFinished } from 'vitest';

/** For the length of the test, this computer has these addresses, by the names of its interfaces. */
export function playInterfaces(addresses: Record<string, string[]>): void {
  const real = os.networkInterfaces;
  const put = (read: typeof real) => {
    os.networkInterfaces = read;
    syncBuiltinESMExports();
  };
  const entries = Object.entries(addresses).map(([name, own]) => [name, own.map((address) => ({ address }))]);
  put(() => Object.fromEntries(entries));
  onTestFinished(() => put(real));
}
