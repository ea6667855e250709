// A company's agent that works on a member's PC may be unable to answer there. That PC tells its member why. The company hears
// only that it is so, and says it to everybody else in the chat in words of its own.
import { jsonObject, toJson } from '../../../common/columns.ts';
import { systemId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import { heldStatus } from '../../../common/org/line-waits.ts';
import type { Message, MessageMeta, StatusLine } from '../../../common/records/message.ts';
import { dayMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { madeAt } from './linked-times.ts';

/** On the member's PC: the agent that could not answer, if the line says so. */
export function heldAgent({ authorId, authorKind, kind, state, meta }: Message): string | undefined {
  if (authorKind === 'agent' && kind === 'text' && state === 'failed') return authorId;
  const { type, details } = meta.status ?? {};
  return type === heldStatus && typeof details?.agentId === 'string' ? details.agentId : undefined;
}

/** The company's own line about it. What happened long ago is no news any more. */
export function heldLine(
  services: Pick<Services, 'chats' | 'clock' | 'devices' | 'kv' | 'numbers' | 'pcs'>,
  id: string,
  { conversationId, authorId, createdAt }: Message,
  deviceId: string,
): JsonObject | undefined {
  const { chats, clock, pcs } = services;
  if (chats.message(id) || createdAt < clock.now() - dayMs) return undefined;
  const name = chats.nameOf(authorId);
  const text = `${name} cannot answer yet. This chat says why on ${pcs.nameOf(deviceId)}, where ${name} works.`;
  const status: StatusLine = { type: heldStatus, text, details: { agentId: authorId } };
  return {
    id,
    conversation_id: conversationId,
    author_id: systemId,
    author_kind: 'system',
    kind: 'status',
    body: text,
    attachments: '[]',
    mentions: '[]',
    priority: 'normal',
    state: 'final',
    silent: 1,
    meta: toJson({ status, pc: deviceId }),
    created_at: madeAt(services, deviceId, createdAt),
  };
}

/** The PCs of that member have a line of their own about it, with the reason. */
export function isToldThere({ pcs }: Pick<Services, 'pcs'>, { meta }: JsonObject, personId: string): boolean {
  const { status, pc } = jsonObject<MessageMeta>(meta) ?? {};
  const at = status?.type === heldStatus && pc ? pcs.store.get(pc) : undefined;
  return at !== undefined && pcs.memberAt(at) === personId;
}
