import { once } from 'node:events';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';

/** Gives the server's address. Any free port is taken unless one is given. */
export async function listenOnLoopback(server: Server, port = 0): Promise<string> {
  await once(server.listen(port, '127.0.0.1'), 'listening');
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/** Also ends the requests that are still open. */
export function closeAtOnce(server: Server | undefined): void {
  server?.close();
  server?.closeAllConnections();
}
