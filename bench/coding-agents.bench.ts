// Turns on the real coding agents against the scripted model, beside each program run bare. Needs the peers' install.

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Message } from '../common/records/message.ts';
import { ModelServer } from '../fakes/model-server/model-server.ts';
import type { EngineResult } from '../runtime/engines/contract/engine-request.ts';
import { anAccount } from '../runtime/models/accounts/account.test-support.ts';
import { runHelperCall } from '../runtime/models/helper-calls/run-helper-call.ts';
import type { Services } from '../runtime/services.ts';
import { geminiPeer } from '../tests/peers/acp/gemini-peer.ts';
import { claudePeer } from '../tests/peers/claude/claude-peer.ts';
import { codexPeer } from '../tests/peers/codex/codex-peer.ts';
import { connectPeer, peerEnvironment } from '../tests/peers/engines/connect-peer.ts';
import type { Peer } from '../tests/peers/engines/peer.ts';
import { killAll, processesIn } from '../tests/peers/engines/processes-in.ts';
import { installed } from '../tests/peers/installed.ts';
import { RuntimeProcess } from '../tests/support/runtime-process.ts';
import { medianTime, percentile, report, timeOf } from './measure.ts';
import { withFolder } from './with-runtime.ts';
import { withServices } from './with-services.ts';

const runs = 5;

const programs: [Peer, command: string, ...bareArgs: string[]][] = [
  [claudePeer, 'claude', '-p', 'Hello'],
  [codexPeer, 'codex', 'exec', '--skip-git-repo-check', 'Hello'],
  [geminiPeer, 'gemini', '--skip-trust', '--model', 'gemini-2.5-pro', '-p', 'Hello'],
];

export async function run(): Promise<void> {
  if (!existsSync(installed('.bin/claude')))
    return console.log('  skipped: `npm run test:peers` installs the programs');
  for (const [peer, command, ...args] of programs) {
    await onMachine(peer, async (data, env) => {
      const [first = 0, ...later] = await turnTimes(peer, data, env);
      const turn = { label: `${command}: a later turn, from the line to the answer`, value: percentile(later, 50) };
      const bare = await medianTime(runs, () => runBare(join(data, '.home'), env, command, args));
      report('ms', turn, { label: 'the first', value: first });
      report('ms', turn, { label: 'the program run bare', value: bare });
    });
  }
  await onMachine(claudePeer, keptTurns);
}

async function onMachine(
  peer: Peer,
  work: (data: string, env: Record<string, string>) => Promise<void>,
): Promise<void> {
  const model = await ModelServer.start({ ...peer.server, respond: () => 'Done. <idle/>' });
  await withFolder((data) =>
    work(data, peerEnvironment(peer, data, model)).finally(() => killAll(processesIn(data))),
  ).finally(() => model.close());
}

async function turnTimes(peer: Peer, data: string, env: Record<string, string>): Promise<number[]> {
  const runtime = await RuntimeProcess.start({ data, env, fake: false });
  try {
    const client = await runtime.connect();
    await connectPeer(peer, client);
    const conversationId = (await client.call('chats.list')).find(({ settings }) => settings.direct)!.id;
    await client.subscribe(`chat:${conversationId}`);
    const turn = () => {
      const answered = new Promise<void>((resolve) => {
        client.onEvent = ({ event, data }) => {
          const line = event.startsWith('message.') ? (data as Message) : undefined;
          if (line?.authorKind === 'agent' && line.state === 'final') resolve();
        };
      });
      return Promise.all([answered, client.call('messages.send', { conversationId, body: 'Hello' })]);
    };
    const times: number[] = [];
    while (times.length <= runs) times.push(await timeOf(turn));
    return times;
  } finally {
    await runtime.stop();
  }
}

async function runBare(home: string, env: Record<string, string>, command: string, args: string[]): Promise<void> {
  const child = spawn(join(home, 'bin', command), args, {
    cwd: home,
    env: { HOME: home, NO_PROXY: '127.0.0.1', ...env },
    stdio: 'ignore',
  });
  const [code] = await once(child, 'exit');
  if (code !== 0) throw new Error(`${command} ended with ${code}.`);
}

/** Claude Code keeps a process only for helper lines, which no chat can ask for. */
function keptTurns(data: string, env: Record<string, string>): Promise<void> {
  const measure = async (services: Services) => {
    services.settings.update({ routing: { allowPaidFallback: true } });
    const account = anAccount({ provider: 'claude', auth: 'cli' });
    let session: EngineResult['session'];
    const say = async () => {
      const line = { system: 'Be brief.', keep: true, session, signal: new AbortController().signal };
      const target = { account, model: 'claude-sonnet-5-6', effort: 'low' } as const;
      const result = await runHelperCall(services, 'claude', target, {
        ...line,
        input: [{ type: 'text', text: 'Hello' }],
      });
      if (result.error) throw new Error(result.error.message);
      session = result.session;
    };
    const first = { label: 'the first', value: await timeOf(say) };
    report('ms', { label: 'claude: a later helper line on a kept process', value: await medianTime(runs, say) }, first);
  };
  return withServices(data, measure, undefined, { HOME: join(data, '.home'), ...env });
}
