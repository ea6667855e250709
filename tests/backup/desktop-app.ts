import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { BrowserContextOptions } from 'playwright-core';
import { onTestFinished } from 'vitest';
import { type WebSocket, WebSocketServer } from 'ws';
import type { RepairProblem } from '../../common/records/repair-state.ts';
import type { RpcFrame } from '../../common/rpc.ts';
import { FakeHost } from '../../fakes/fake-host.ts';
import type { Environment } from '../../runtime/outside/addresses.ts';
import { StaticUi } from '../../runtime/server/http/static/static-ui.ts';
import { BaseConnection } from '../../runtime/server/rpc/rpc-connection.ts';
import { startOrRepair } from '../../runtime/start/desktop-child.ts';
import type { StartOptions } from '../../runtime/start/start-runtime.ts';
import { distDir, resourcesDir } from '../../scripts/folders.ts';
import { newProfile } from '../page/browser.ts';
import { desktopProcess } from '../page/desktop-process.ts';
import { callers, callMethod } from '../support/call-method.ts';
import { desktopOptions } from '../support/desktop-options.ts';
import { tempFolder } from '../support/temp-folder.ts';

/** A host with the desktop's own operations. A test takes one away to see what is refused without it. */
class DesktopHost extends FakeHost {
  readonly downloads = join(tempFolder(), 'Downloads');
  restart?: () => Promise<void>;
  repairDownloads?: () => Promise<string> = async () => this.downloads;
}

class PagePort extends BaseConnection {
  constructor(private readonly socket: WebSocket) {
    super();
    socket.on('message', (data) => this.deliver(String(data)));
    socket.on('close', () => this.ended());
  }

  send(frame: RpcFrame): void {
    this.socket.send(JSON.stringify(frame));
  }

  close(): void {
    this.socket.close();
  }
}

/** Plays the desktop app of one company: starts its runtime, again when asked, and gives the window page and port. */
export async function desktopApp(
  data: string,
  env: Environment = {},
  reported?: RepairProblem,
  more: Partial<StartOptions> = {},
) {
  const host = new DesktopHost({ dataDir: data, resourcesDir });
  const start = () => startOrRepair({ ...desktopOptions(host, env), ...more }, reported);
  let runtime = start();
  async function restart(): Promise<Awaited<typeof runtime>> {
    await (await runtime).shutdown('quit');
    // With the runtime's process, its ends of the ports go.
    for (const socket of sockets.clients) socket.terminate();
    return start();
  }
  // The answer leaves first.
  host.restart = async () => void setTimeout(() => (runtime = restart()), 50);

  const ui = new StaticUi(join(distDir, 'ui'));
  const server = createServer((request, response) => {
    ui.serve(request, response, new URL(request.url ?? '/', 'http://app').pathname).catch(() =>
      response.writeHead(404).end(),
    );
  });
  const sockets = new WebSocketServer({ server }).on('connection', async (socket) => {
    // What the page asks meanwhile waits for the runtime.
    socket.pause();
    const { attach } = await runtime;
    // The first frame proves who calls; the desktop hands its ports to nobody else.
    socket.once('message', () => attach(new PagePort(socket), { kind: 'owner', person: true }));
    socket.resume();
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  onTestFinished(async () => {
    server.closeAllConnections();
    server.close();
    await (await runtime).shutdown('quit');
  });
  return {
    host,
    quit: async () => (await runtime).shutdown('quit'),
    async call<Name extends string>(method: Name, params = {}) {
      const running = await runtime;
      if (!('services' in running)) throw new Error('The company does not run.');
      const { extras } = running.network;
      return callMethod(running.services, method, params, callers.window, { extras });
    },
    async openWindow(screen?: BrowserContextOptions) {
      const page = await (await newProfile(screen)).newPage();
      await page.addInitScript(desktopProcess, 'otl_person-token');
      await page.goto(address);
      return page;
    },
  };
}
