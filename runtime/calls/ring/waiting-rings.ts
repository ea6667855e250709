import type { Services } from '../../services.ts';
import { wordsOfChat } from '../../turns/input/words-of.ts';
import { lastingWords, storedWords } from '../../visibility/whose-words.ts';
import type { RingWanted } from './ring-request.ts';

const waitingKey = ['calls', 'waitingRings'] as const;

export interface WaitingRing {
  wanted: RingWanted;
  since: number;
}

type Needs = Pick<Services, 'kv' | 'clock'>;

/** The agent was promised a ring once the one of now is over, so a restart must not forget it. */
export function keepWaiting({ kv, clock }: Needs, wanted: RingWanted): void {
  const waiting = kv.get<WaitingRing[]>(...waitingKey) ?? [];
  kv.set(...waitingKey, [...waiting, { wanted, since: clock.now() }], clock.now());
}

/** All that wait; they wait no longer. */
export function takeWaiting(services: Services): WaitingRing[] {
  const { kv } = services;
  const waiting = kv.get<WaitingRing[]>(...waitingKey) ?? [];
  if (waiting.length > 0) kv.delete(...waitingKey);
  return waiting.map(({ wanted, since }) => {
    const ofChat = () => lastingWords(wordsOfChat(services, wanted.agentId, wanted.conversationId));
    return { since, wanted: { ...wanted, whose: storedWords(wanted.whose) ?? ofChat() } };
  });
}
