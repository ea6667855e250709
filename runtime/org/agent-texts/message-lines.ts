// The least that a turn needs: header and text. Replies, edits, attachments and cuts are not rendered yet.
import { humanId } from '../../../common/ids.ts';
import type { Message } from '../../../common/records/message.ts';
import { timeOrDayTime } from '../../../common/time/format-time.ts';
import type { Services } from '../../server/services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { knownMemberName, memberDisplayName } from '../names.ts';

export interface LineContext {
  services: Services;
  agentId: string;
  zone: string;
  now: number;
}

export function lineContext(services: Services, agentId: string): LineContext {
  return { services, agentId, zone: personZone(services), now: services.clock.now() };
}

export function messageLines(
  { services: s, agentId, zone, now }: LineContext,
  messages: readonly Message[],
  _options: { suggestions?: boolean } = {},
): { lines: string[] } {
  const lines = messages.flatMap(({ conversationId, authorId, createdAt, seq, body }) => {
    const name = authorId === humanId ? (knownMemberName(s, humanId) ?? 'CEO') : memberDisplayName(s, authorId);
    const stamp = `${timeOrDayTime(createdAt, zone, now)} #${seq}`;
    const text = body.trim().replace(/^(\s*)(?=\[[^\]\n]{1,200}\]\s|·\s)/gm, '$1\\');
    return text ? `[${conversationId} · ${name}${authorId === agentId ? ' (me)' : ''} · ${stamp}] ${text}` : [];
  });
  return { lines };
}
