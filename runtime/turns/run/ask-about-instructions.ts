import { basename } from 'node:path';
import { guardedAsync } from '../../../machine/log/log.ts';
import { maxShown } from '../../security/gate/unseen-words.ts';
import type { Services } from '../../services.ts';
import type { Turn } from './turn.ts';

/** Once for each text. Whoever declines it can still open the file in the app. */
const asked = 'instructions-asked-about';

/**
 * What others wrote into the instructions and skills that this agent is given waits for the owner's yes, who reads it in the
 * question. The turn goes on without it.
 */
export async function askAboutInstructions(services: Services, { runId, work: { agent } }: Turn): Promise<void> {
  const { agentCore, skills, security, kv, clock } = services;
  const home = agentCore.homes.usable(agent.id);
  let room = maxShown;
  const follows = [...(home ? agentCore.homes.unseenIn(home) : []), ...skills.unseen()].filter(({ content, size }) => {
    if (size > room || !kv.insert(asked, content, true, clock.now())) return false;
    room -= size;
    return true;
  });
  if (follows.length === 0) return;
  const step = { agentId: agent.id, runId, capability: 'setup', signal: AbortSignal.abort() } as const;
  const names = follows.map(({ path }) => basename(path)).join(', ');
  const question = { summary: `Use ${names} as instructions`, wish: `use ${names} as instructions` };
  const ask = () =>
    security.gateAll(follows.map((one) => ({ ...step, ...question, follows: one, fingerprint: one.content })));
  await guardedAsync(services.log, 'instructions of others not asked about', ask, { runId });
}
