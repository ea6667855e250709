import type { CallRing } from '../../../common/records/call.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { ringerName } from './ring-alerts.ts';

/** The agent that rang opens the call. Gives its words. */
export function sayFirst(
  services: Services,
  { chatId, callId }: { chatId: string; callId: string },
  { by, behind = [], say, why }: CallRing,
): string {
  const body = services.secrets.redact(say ?? why);
  const name = ringerName(services, by);
  const call = { id: callId, participant: `agent:${by}`, name, voice: 'talker' } as const;
  const meta = { via: 'voice', call, ...(behind.length > 0 && { behind }) } as const;
  const line = { conversationId: chatId, authorId: by, body, meta };
  guarded(services.log, 'call opening line not stored', () => services.chats.send(line), { callId });
  return body;
}
