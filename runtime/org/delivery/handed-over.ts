import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { markAddressed } from './addressed-marks.ts';

const maxLines = 200;

/** An agent's work has arrived from another PC: its unread lines of the chat reach it as if they had been routed here. */
export function deliverHandedOver(services: Services, agentId: string, chatId: string): void {
  const lines =
    guarded(services.log, 'handed-over line unread', () => markUnread(services, agentId, chatId), { agentId }) ?? [];
  if (lines.length === 0) return;
  const urgent = lines.some(({ authorKind, priority }) => authorKind === 'human' && priority === 'important');
  void guardedAsync(services.log, 'handed-over delivery failed', async () => {
    if (urgent) services.turns.urgent(agentId, chatId);
    else await services.turns.steer(agentId, chatId);
  });
}

function markUnread(services: Services, agentId: string, chatId: string) {
  const members = services.chats.members(chatId);
  const agent = members.find(({ memberId }) => memberId === agentId);
  if (!agent) return [];
  const lines = services.chats
    .messages(chatId, { afterSeq: agent.readSeq, limit: maxLines })
    .filter(({ kind, authorId, silent }) => kind === 'text' && authorId !== agentId && !silent);
  for (const line of lines)
    if (members.length === 2 || line.mentions.includes(agentId)) markAddressed(services, line, [agentId]);
  return lines;
}
