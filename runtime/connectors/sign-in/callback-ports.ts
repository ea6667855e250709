import { randomInt } from 'node:crypto';
import type { AppsKv } from './apps-kv.ts';

/** The maker's published client document names them too. */
const [firstPort, lastPort] = [33418, 33478];
const portKey = 'oauth:port';
const allPorts = Array.from({ length: lastPort - firstPort + 1 }, (_, step) => firstPort + step);

/**
 * The ports to try for a sign-in's answer. A server that knows this PC takes the answer to the registered port alone,
 * so one port is kept for all of them as long as it is free.
 */
export function callbackPorts(kv: AppsKv, registeredUri: string | undefined): number[] {
  const start = allPorts.indexOf(usualPort(kv) ?? randomInt(firstPort, lastPort + 1));
  const registered = allPorts.filter((port) => port === Number(registeredUri && new URL(registeredUri).port));
  return [...new Set([...registered, ...allPorts.slice(start), ...allPorts.slice(0, start)])];
}

export function usualPort(kv: AppsKv): number | undefined {
  return allPorts.find((port) => port === kv.get(portKey));
}

export function keepPort(kv: AppsKv, port: number): void {
  kv.set(portKey, port);
}
