import { once } from 'node:events';
import { mkdirSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { expect, onTestFinished } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import type { Account } from '../../../common/records/account.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Engine } from '../../../runtime/engines/contract/engine.ts';
import type { EngineEvent } from '../../../runtime/engines/contract/engine-event.ts';
import type { EngineRequest } from '../../../runtime/engines/contract/engine-request.ts';
import type { Services } from '../../../runtime/services.ts';
import { McpServer } from '../../../runtime/tools/mcp/mcp-server.ts';
import { errorResult } from '../../../runtime/tools/tool-result.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { testModelServer } from '../../support/test-model-server.ts';
import { testServices } from '../../support/test-services.ts';
import { claudePeer } from './claude-peer.ts';

/** The engine on the real container and the real program, for what no chat can ask of it. */
export async function claudeEngineRig(accountFields: Partial<Account> = {}) {
  const model = await testModelServer();
  const [bin, temp] = [tempFolder(), tempFolder()];
  const env = { PATH: `${bin}:/usr/bin:/bin`, TMPDIR: temp, ...claudePeer.setUp({ home: temp, bin }, model) };
  const services = await testServices({}, env);
  const { paths, agents } = services;
  const agent = agents.create({ name: 'Ben', createdBy: humanId });
  const home = join(paths.accounts, 'claude', 'one');
  mkdirSync(home, { recursive: true });
  const account = { id: 'one', provider: 'claude', auth: 'cli', state: 'ok', home, ...accountFields } as Account;
  const engine = services.engines.get('claude') as Required<Engine>;
  const events: EngineEvent[] = [];
  const about = { runId: 'run', agentId: agent.id, account, model: 'claude-sonnet-5-6', cwd: paths.workspace };
  const plain = { ...about, effort: 'low', system: { stable: 'Be brief.', volatile: '' } } as const;

  /** Without tools, unless `mcp` is given. */
  const ask = (text: string, more: Partial<EngineRequest> = {}) =>
    engine.run({
      ...plain,
      input: [{ type: 'text', text }],
      tools: [],
      callTool: async () => errorResult('No tools.'),
      onEvent: (event) => events.push(event),
      signal: new AbortController().signal,
      ...more,
    });
  const mcp = await serveTools(services, agent);
  return {
    services,
    model,
    engine,
    account,
    events,
    plain,
    mcp,
    ask,
    turn: (text: string, more: Partial<EngineRequest> = {}) => ask(text, { mcp, ...more }),
    /** Waits for the gate's question, gives the answer, and says what was asked. */
    async answer(choice: 'once' | 'decline'): Promise<string> {
      await expect.poll(() => services.security.requests()).toHaveLength(1);
      const { id, summary } = services.security.requests()[0]!;
      services.security.answer(id, choice);
      return summary;
    },
  };
}

async function serveTools(services: Services, agent: Agent): Promise<{ url: string; token: string }> {
  const server = createServer(async (request, response) => {
    if (request.method !== 'POST') return response.writeHead(405).end();
    const { status, body } = await services.mcp.handle(request.url?.slice(1), await json(request), {});
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  const session = { agent, runId: 'run', mode: agent.mode, signal: new AbortController().signal, status() {} };
  const mcp = new McpServer(services, { baseUrl: () => '', version: '1' });
  services.mcp = mcp;
  const { token } = mcp.lease(session, ['chat.list', 'files.read', 'test.long']);
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/${token}`, token };
}
