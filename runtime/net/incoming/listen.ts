import { once } from 'node:events';
import type { Server as HttpServer } from 'node:http';
import { createServer, type Server } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { systemErrorCode } from '../../../common/errors.ts';

/** A listening HTTP server. */
export interface Bound {
  server: HttpServer;
  host: string;
  port: number;
  /** Frees the port at once; resolves when the last connection has ended. */
  close(): Promise<void>;
}

const allAddresses = '0.0.0.0';
const loopback = '127.0.0.1';
const retryDelays = [0, 50, 250, 1000];

/** Opens on the first of the ports that is free. */
export async function openOnFirstFree<Opened>(
  ports: Iterable<number>,
  open: (port: number) => Promise<Opened>,
): Promise<Opened> {
  let lastError: unknown;
  for (const port of ports) {
    try {
      return await open(port);
    } catch (error) {
      if (!isPortTaken(error)) throw error;
      lastError = error;
    }
  }
  throw lastError;
}

export function listenOnFirstFree(make: () => HttpServer, host: string, ports: Iterable<number>): Promise<Bound> {
  return openOnFirstFree(ports, (port) => listenCoveringLoopback(make(), host, port));
}

/** For a port that was given up a moment ago, and that the system may not have freed yet. */
export async function listenAgain(
  make: () => HttpServer,
  hosts: string[],
  port: number,
  closed: () => boolean,
): Promise<Bound | undefined> {
  for (const host of hosts) {
    for (const delay of retryDelays) {
      // This timer holds the process: with the port given up, nothing else may.
      if (delay > 0) await sleep(delay);
      if (closed()) return undefined;
      try {
        return await listenCoveringLoopback(make(), host, port);
      } catch (error) {
        if (!isPortTaken(error)) break;
      }
    }
  }
  return undefined;
}

/** Some systems let another program take 127.0.0.1 of a port bound on all addresses, and with it the owner's tokens. */
async function listenCoveringLoopback(server: HttpServer, host: string, asked: number): Promise<Bound> {
  const needsCover = host === allAddresses && (await loopbackSplitPossible());
  const port = await listenOn(server, host, asked);
  const cover = needsCover ? createServer((socket) => server.emit('connection', socket)) : undefined;
  const close = () => closeServers([server, cover]);
  try {
    if (cover) await listenOn(cover, loopback, port);
  } catch (error) {
    await close();
    throw error;
  }
  return { server, host, port, close };
}

let splitProbe: Promise<boolean> | undefined;

function loopbackSplitPossible(): Promise<boolean> {
  splitProbe ??= (async () => {
    const [wide, narrow] = [createServer(), createServer()];
    try {
      await listenOn(narrow, loopback, await listenOn(wide, allAddresses, 0));
      return true;
    } catch {
      return false;
    } finally {
      await closeServers([wide, narrow]);
    }
  })();
  return splitProbe;
}

async function listenOn(server: Server, host: string, port: number): Promise<number> {
  await once(server.listen(port, host), 'listening');
  const address = server.address();
  return typeof address === 'object' && address ? address.port : port;
}

async function closeServers(servers: (Server | undefined)[]): Promise<void> {
  await Promise.all(servers.map((server) => server && new Promise((resolve) => server.close(resolve))));
}

export function isPortTaken(error: unknown): boolean {
  const code = systemErrorCode(error);
  return code === 'EADDRINUSE' || code === 'EACCES';
}
