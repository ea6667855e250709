import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { deferred } from '../../common/deferred.ts';
import type { JsonObject } from '../../common/json.ts';
import { toolsOf } from '../../tests/support/call-tool.ts';
import { ManualTimers } from '../../tests/support/manual-timers.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import { ConnectorsService } from './connectors-service.ts';
import type { MailLookup } from './mail/discovery/lookup-mail-servers.ts';
import type { MailTarget, NewMailInfo } from './mail/mail-target.ts';
import type { AppConnection, McpTool, McpToolResult } from './mcp/app-connection.ts';
import type { ConnectTarget } from './pool/connect-connector.ts';
import type { AppSignIn, SignInRequest } from './sign-in/app-sign-in.ts';
import { AppsKv } from './sign-in/apps-kv.ts';

export const server = { url: 'https://tasks.example/mcp' };
export const mailServer = { host: 'mail.example', port: 993, tls: 'implicit' } as const;
export const mailbox = { address: 'shop@example.org', password: 'hunter2-clear', imap: mailServer, smtp: mailServer };

/** What the test answers in the place of all apps. */
export class PlayedApps implements Pick<AppSignIn, 'hasGrant'> {
  readonly opened: ConnectTarget[] = [];
  readonly closed: ConnectTarget[] = [];
  /** The one whose program ended by itself. */
  gone?: ConnectTarget;
  readonly calls: [tool: string, args: JsonObject][] = [];
  tools: McpTool[] = [
    { name: 'listItems', inputSchema: { type: 'object' }, annotations: { readOnlyHint: true } },
    { name: 'add', inputSchema: { type: 'object' } },
  ];
  /** Gives a refusal, or lets the connection open. */
  refuse: (target: ConnectTarget) => Error | undefined | Promise<Error | undefined> = () => undefined;
  answer: (tool: string, args: JsonObject, signal?: AbortSignal) => Promise<McpToolResult> = async () => text('done');
  tellToolsChanged: () => void = () => {};
  lookup: (address: string) => Promise<MailLookup> = async () => ({ unsupported: 'No servers.' });

  readonly signIns: (SignInRequest & { finish(error?: Error): void })[] = [];
  readonly forgotten: string[] = [];
  readonly invalidated: string[] = [];
  readonly news: [id: string, info: NewMailInfo][] = [];
  hasGrant = (_id: string) => false;

  async connect(target: ConnectTarget, lifetime: AbortSignal): Promise<AppConnection> {
    const refusal = await this.refuse(target);
    if (refusal) throw refusal;
    this.opened.push(target);
    lifetime.addEventListener('abort', () => this.closed.push(target));
    const isGone = () => this.gone === target;
    return {
      info: { protocolVersion: '1' },
      get isGone() {
        return isGone();
      },
      listTools: async () => this.tools,
      callTool: (tool, args, options) => {
        this.calls.push([tool, args]);
        return this.answer(tool, args, options?.signal);
      },
      onToolsChanged: (listener) => {
        this.tellToolsChanged = listener;
        return () => {};
      },
      close: async () => {},
    };
  }

  readonly signIn: AppSignIn = {
    hasGrant: (id) => this.hasGrant(id),
    authHeaders: async () => ({}),
    invalidate: (id) => void this.invalidated.push(id),
    forget: async (id) => void this.forgotten.push(id),
    close() {},
    begin: async (request) => {
      const { promise: ended, resolve: finish } = deferred<Error | undefined>();
      this.signIns.push({ ...request, finish });
      const done = ended.then((error) => (error ? Promise.reject(error) : undefined));
      return { authUrl: 'https://tasks.example/sign-in', done, cancel: () => finish(new Error('cancelled')) };
    },
  };

  mailTarget(): MailTarget {
    const target = this.opened.findLast(({ kind }) => kind === 'mail');
    if (target?.kind !== 'mail') throw new Error('No mailbox was opened.');
    return target;
  }
}

export function text(words: string): McpToolResult {
  return { content: [{ type: 'text', text: words }] };
}

/** The company with the apps of these files, which the test plays. Its timers pass by hand. */
export async function playedCompany(files: { mcp?: JsonObject; mail?: JsonObject } = {}) {
  const company = await testCompany();
  const { services, mara } = company;
  const played = new PlayedApps();
  const timers = new ManualTimers(services.clock);
  const folder = join(services.paths.data, 'connectors');
  mkdirSync(folder, { recursive: true });
  const write = {
    mcp: (entries: JsonObject) => writeFileSync(join(folder, 'mcp.json'), JSON.stringify({ mcpServers: entries })),
    mail: (entries: JsonObject) => writeFileSync(join(folder, 'mail.json'), JSON.stringify({ mailboxes: entries })),
  };
  write.mcp(files.mcp ?? {});
  write.mail(files.mail ?? {});

  const kv = new AppsKv(services.kv, services.clock);
  const start = async () => {
    await services.apps.stop();
    services.apps = new ConnectorsService({
      services,
      kv,
      timers,
      signIn: played.signIn,
      connect: (target, lifetime) => played.connect(target, lifetime),
      lookup: (address) => played.lookup(address),
      wake: { notice: (id, info) => void played.news.push([id, info]), close() {} },
    });
    services.apps.start();
  };
  await start();
  onTestFinished(() => services.apps.stop());
  return {
    ...company,
    played,
    timers,
    kv,
    write,
    call: toolsOf(services, mara),
    /** As after the runtime was started anew. */
    restart: start,
    only: () => services.apps.list()[0],
  };
}
