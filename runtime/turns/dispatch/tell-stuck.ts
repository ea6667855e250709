import type { Services } from '../../services.ts';
import type { WakeChange } from '../../tasks/wakes/wake-queue.ts';
import { maxIdleReturns } from '../../tasks/wakes/wake-returns.ts';
import { whoHearsOfTrouble } from '../../visibility/who-hears-of-trouble.ts';
import { colleaguesIn } from '../../visibility/whose-words.ts';
import { scrubbedPreview } from '../journal/scrubbed-preview.ts';
import { isRetryNote } from '../retry-note.ts';

/** Tells the person what the agent came back to again and again, and got nowhere with. */
export function tellStuck(services: Services, { agentId, dueAt, stuck }: WakeChange): void {
  const { agents, chats, log, notifications, secrets } = services;
  const agent = agents.get(agentId);
  if (!stuck || !agent) return;
  const { reason, conversationId, taskId } = stuck;
  log.warn('wake came back again and again', { agentId, reason, stopped: dueAt === undefined });
  const notes = stuck.note?.split('\n\n').filter((note) => !isRetryNote(note)) ?? [];
  const about = notes.length > 0 ? ` It was about: ${scrubbedPreview(secrets, notes.join(' '), 200)}` : '';
  const next =
    dueAt === undefined
      ? `${agent.name} leaves it now. If it still matters, write to ${agent.name}.`
      : `${agent.name} tries again later, or as soon as you write.`;
  const notice = {
    kind: 'blocker',
    title: `${agent.name} does not get on`,
    body: `${agent.name} began ${maxIdleReturns} times with the same thing and got nothing done. ${next}${about}`,
    tag: `stuck:${agentId}`,
    taskId,
    conversationId: conversationId && chats.get(conversationId) ? conversationId : undefined,
  } as const;
  const hearers = whoHearsOfTrouble(services, colleaguesIn(stuck.wokenBy), stuck);
  for (const person of hearers) notifications.notify({ person }, notice);
}
