import { humanId } from '../../../../common/ids.ts';
import type { Services } from '../../../server/services.ts';
import { guarded } from '../../../storage/log/log.ts';
import { agentsWithDirectChat, directChatOf } from '../stores/direct-chat-queries.ts';
import { openDirectChat } from './open-direct-chat.ts';

/** Every agent has a one-to-one chat with the owner, which is archived and brought back with it. Gives the stop. */
export function keepDefaultChats(s: Services): () => void {
  guarded(s.log, 'default chats with the agents not backfilled', () => ensureDefaultDirectChats(s));
  const known = new Set(s.org.list().map(({ id }) => id));
  const queued = new Set<string>();
  let stopped = false;

  function check(agentId: string): void {
    const agent = s.org.get(agentId);
    if (agent?.archivedAt !== undefined) {
      known.delete(agentId);
      archiveDirectChatWith(s, agentId);
    } else if (agent && !known.has(agentId)) {
      s.chats.unarchive(openDirectChat(s, humanId, agentId));
      known.add(agentId);
    }
  }

  const unsubscribe = s.bus.on('agent.upserted', ({ id: agentId, archivedAt }) => {
    if (queued.has(agentId) || (archivedAt === undefined && known.has(agentId))) return;
    queued.add(agentId);
    // After the current work, which may be about to open this very chat.
    queueMicrotask(() => {
      queued.delete(agentId);
      if (!stopped) guarded(s.log, 'default chat with the agent not kept', () => check(agentId), { agentId });
    });
  });
  return () => {
    stopped = true;
    unsubscribe();
  };
}

function ensureDefaultDirectChats(s: Services): void {
  s.db.tx(() => {
    const listed = agentsWithDirectChat(s.db);
    for (const { id, archivedAt } of s.org.list({ includeArchived: true, untouched: true })) {
      if (archivedAt === undefined && !listed.has(id)) openDirectChat(s, humanId, id);
      if (archivedAt !== undefined && listed.get(id)) archiveDirectChatWith(s, id);
    }
  });
}

function archiveDirectChatWith(s: Services, agentId: string): void {
  const chat = directChatOf(s.db, humanId, agentId);
  if (chat && chat.archivedAt === undefined) s.chats.archive(chat.id);
}
