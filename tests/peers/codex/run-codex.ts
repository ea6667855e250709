import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { createCodexEngine } from '../../../runtime/engines/codex/codex-engine.ts';
import type { EngineEvent } from '../../../runtime/engines/contract/engine-event.ts';
import type { EngineRequest } from '../../../runtime/engines/contract/engine-request.ts';
import { anAccount } from '../../../runtime/models/accounts/account.test-support.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { testModelServer } from '../../support/test-model-server.ts';
import { testServices } from '../../support/test-services.ts';
import { peerEnvironment } from '../engines/connect-peer.ts';
import { codexPeer, script } from './codex-peer.ts';

export const listChats = script('text(await tools.chat__list({}))');

/** The engine alone over the real program, with the test playing both the turn runner and the model. */
export async function runCodex() {
  const model = await testModelServer();
  const machine = tempFolder();
  const services = await testServices({}, { ...peerEnvironment(codexPeer, machine, model), HOME: machine });
  const account = anAccount({ id: 'plan', provider: 'codex', auth: 'cli', home: join(machine, '.home/.codex') });
  const cwd = join(services.paths.workspace, 'work');
  mkdirSync(cwd);
  const events: EngineEvent[] = [];
  const calls: string[] = [];
  const request = {
    runId: 'run',
    agentId: 'ada',
    account,
    model: 'gpt-6.2-sol',
    effort: 'low',
    cwd,
    system: { stable: 'Be brief.', volatile: '' },
    tools: [{ name: 'chat.list', description: 'Lists the chats.', inputSchema: { type: 'object' } }],
    async callTool(name) {
      calls.push(name);
      return { content: [{ type: 'text', text: 'One chat.' }] };
    },
    onEvent: (event) => void events.push(event),
    signal: new AbortController().signal,
  } satisfies Omit<EngineRequest, 'input'>;

  /** Each engine stands for one life of the runtime. */
  function start() {
    const engine = createCodexEngine(services);
    onTestFinished(() => engine.dispose());
    const say = (text: string, more: Partial<EngineRequest> = {}) =>
      engine.run({ ...request, input: [{ type: 'text', text }], ...more });
    return { engine, say };
  }
  return { ...start(), start, model, services, account, request, events, calls };
}
