import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { HostAdapter } from '../../common/desktop/host-adapter.ts';
import { systemClock } from '../../common/time/clock.ts';
import { outsideOf } from '../outside/outside.ts';
import type { DataPaths } from '../storage/data-paths.ts';
import { BrowserManager } from './browser-manager.ts';
import type { SessionOptions } from './sessions/browser-sessions.ts';
import type { SiteRules } from './sessions/site-guard.ts';
import type { BrowserId } from './sessions/whose-browser.ts';

const quiet = () => {};
const noRules: SiteRules = {
  active: () => false,
  open: () => true,
  publicOnly: () => false,
  knowsMailed: () => false,
  isMailed: () => false,
};

/** As turns for the owner have it. */
export const ownBrowser = (agentId: string) => agentId as BrowserId;

/** A browser manager with a folder of its own, and no screen. */
export function agentBrowsers({
  rules,
  host = {},
  env = {},
  ...options
}: Partial<Pick<SessionOptions, 'idleMs' | 'longestLeftMs' | 'mostApart'>> & {
  rules?: Partial<SiteRules>;
  host?: Partial<HostAdapter>;
  env?: Record<string, string>;
} = {}) {
  const data = mkdtempSync(join(tmpdir(), 'browsers-'));
  const workspace = join(data, 'workspace');
  mkdirSync(workspace);
  const manager = new BrowserManager(
    {
      paths: { data, workspace } as DataPaths,
      log: { debug: quiet, info: quiet, warn: quiet, error: quiet },
      clock: systemClock,
      outside: outsideOf(env, data),
      host: host as HostAdapter,
    },
    { rules: { ...noRules, ...rules }, ...options, settleMs: 50 },
  );
  onTestFinished(async () => {
    await manager.close();
    rmSync(data, { recursive: true, force: true, maxRetries: 12 });
  });
  return { manager, data, workspace };
}

type Answer = string | { to: string } | { headers: Record<string, string>; body: string };

/** Serves the pages at every address of 127.0.0.0/8, each a site of its own. `hits` lists what was asked for. */
export async function webSites(
  answer: (
    path: string,
    request: { host: string; body: string; cookie?: string },
  ) => Answer | undefined | Promise<Answer>,
) {
  const hits: string[] = [];
  const server = createServer(async (request, response) => {
    const host = request.headers.host?.replace(/:.*/, '') ?? '';
    const path = request.url ?? '';
    hits.push(`${host}${path}`);
    const found = (await answer(path, { host, body: await bodyOf(request), cookie: request.headers.cookie })) ?? '';
    if (typeof found !== 'string' && 'to' in found) return response.writeHead(302, { location: found.to }).end();
    const { headers = {}, body } = typeof found === 'string' ? { body: found } : found;
    response.writeHead(200, { 'content-type': 'text/html; charset=utf-8', ...headers }).end(body);
  });
  await new Promise<void>((ready) => server.listen(0, ready));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const { port } = server.address() as AddressInfo;
  return { hits, at: (host: string, path = '/') => `http://127.0.0.${host}:${port}${path}` };
}

async function bodyOf(request: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk as Buffer);
  return Buffer.concat(chunks).toString();
}
