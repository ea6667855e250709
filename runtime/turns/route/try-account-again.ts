import type { Message } from '../../../common/records/message.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';

const answerMs = 5 * secondMs;

/** The person wants a failed answer once more: the account that it failed on rests no longer, where its agent works. */
export async function tryAccountAgain(services: Services, line: Message): Promise<void> {
  const { pcs, devices, log } = services;
  const pc = pcs.agentElsewhere(line.authorId);
  if (!pc || !pcs.isOwn(pc)) return tryAccountHere(services, line);
  const ask = () => devices.call(pc, 'models.tryAgain', { messageId: line.id }, { timeoutMs: answerMs });
  await guardedAsync(log, 'account on another PC not tried again', ask, { peer: pc });
}

export function tryAccountHere({ runs, accounts }: Services, { runId }: Message): void {
  const accountId = runId && runs.get(runId)?.accountId;
  if (accountId) accounts.tryAgain(accountId);
}
