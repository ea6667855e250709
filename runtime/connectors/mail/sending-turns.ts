import type { Run } from '../../../common/records/run.ts';
import { dayMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';

const namespace = 'mail.sent';
/** Mail servers try for days before they give a letter back. */
const rememberedMs = 30 * dayMs;

/** Which turn sends the letter, so that its agent hears if it does not arrive. */
export function noteSendingTurn({ kv, clock }: Pick<Services, 'kv' | 'clock'>, messageId: string, runId: string): void {
  kv.deleteOlder(namespace, clock.now() - rememberedMs);
  kv.set(namespace, messageId, runId, clock.now());
}

export function sendingTurnOf({ kv, runs }: Pick<Services, 'kv' | 'runs'>, messageId: string): Run | undefined {
  const runId = kv.get<string>(namespace, messageId);
  return runId ? runs.get(runId) : undefined;
}
