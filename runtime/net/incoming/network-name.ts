import { hostname } from 'node:os';

/** By which other devices of the network may find this PC, whatever number its router gives it. */
export function networkName(host = hostname()): string {
  const name = host.trim().toLowerCase();
  return name.includes('.') ? name : `${name}.local`;
}
