import { humanId } from '../../../../common/ids.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { cameFromElsewhere } from '../../../storage/arrived.ts';
import { ownAgents } from '../../agents/own-agents.ts';
import { agentsWithDirectChat, directChatOf } from '../stores/direct-chat-queries.ts';
import { openDirectChat } from './open-direct-chat.ts';

/** Every agent has a one-to-one chat with the owner, which is archived and brought back with it. Gives the stop. */
export function keepDefaultChats(services: Services): () => void {
  guarded(services.log, 'default chats with the agents not backfilled', () => ensureDefaultDirectChats(services));
  let known = new Set(services.agents.list().map(({ id }) => id));
  const queued = new Set<string>();
  let stopped = false;

  function check(agentId: string): void {
    const agent = services.agents.get(agentId);
    if (agent?.archivedAt !== undefined) {
      known.delete(agentId);
      archiveDirectChatWith(services, agentId);
    } else if (agent && !known.has(agentId)) {
      services.chats.unarchive(openDirectChat(services, humanId, agentId));
      known.add(agentId);
    }
  }

  const unsubscribe = services.bus.on('agent.upserted', (agent) => {
    const { id: agentId, archivedAt } = agent;
    // Its chat comes from there too.
    if (cameFromElsewhere(agent)) {
      if (archivedAt === undefined) known.add(agentId);
      else known.delete(agentId);
      return;
    }
    if (queued.has(agentId) || (archivedAt === undefined && known.has(agentId))) return;
    queued.add(agentId);
    // After the current work, which may be about to open this very chat.
    queueMicrotask(() => {
      queued.delete(agentId);
      if (!stopped) guarded(services.log, 'default chat with the agent not kept', () => check(agentId), { agentId });
    });
  });
  const unfollow = services.bus.on('ids.moved', ({ ids }) => {
    const moves = new Map(ids);
    known = new Set([...known].map((id) => moves.get(id) ?? id));
  });
  return () => {
    stopped = true;
    unsubscribe();
    unfollow();
  };
}

function ensureDefaultDirectChats(services: Services): void {
  services.db.tx(() => {
    const listed = agentsWithDirectChat(services.db);
    // On a member's PC, one with an agent of the company would show up there too.
    const own = new Set(ownAgents(services).map(({ id }) => id));
    for (const { id, archivedAt } of services.agents.list({ includeArchived: true, untouched: true })) {
      if (own.has(id) && !listed.has(id)) openDirectChat(services, humanId, id);
      if (archivedAt !== undefined && listed.get(id)) archiveDirectChatWith(services, id);
    }
  });
}

function archiveDirectChatWith(services: Services, agentId: string): void {
  const chat = directChatOf(services.db, humanId, agentId);
  if (chat && chat.archivedAt === undefined) services.chats.archive(chat.id);
}
