import { agentIdsOf } from '../../../../common/chats/members.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import { isMembersPc } from '../../members/companys-part.ts';
import type { Arrival } from '../sync-kind.ts';
import type { CollectNeeds } from './collect.ts';
import { collect } from './collect.ts';

/**
 * Each new PC hires a Manager. Once it has joined a company whose agents come to it, its own is one too many, unless
 * somebody has written to it. A member keeps theirs: the company's look after nothing that is the member's alone.
 */
export function retireOwnManager(services: CollectNeeds, { from, first }: Arrival): void {
  const { numbers } = services;
  if (!first || isMembersPc(services.db) || numbers.user(from.user)?.role !== 'ceo') return;
  const [own, theirs] = [numbers.self()?.device ?? 0, from.device].map((n) => numbers.device(n));
  // Or each of two new PCs would let its own go.
  const isNewcomer = own && theirs && (own.addedAt - theirs.addedAt || own.n - theirs.n) > 0;
  if (isNewcomer) retireSoon(services, from.id);
}

const retireSoon = collect<string>('own first-run Manager not retired', (services, [deviceId = '']) => {
  const { agents, chats, tasks, pcs, clock, log } = services;
  const joinedAt = pcs.store.get(deviceId)?.pairedAt ?? clock.now();
  const team = agents.list();
  const chatsOf = ({ id }: Agent) => chats.list({ forMember: id, includeHidden: true, threads: true });
  const manager = team
    .filter(({ deviceId: runsOn, template, createdAt }) => !runsOn && template === 'manager' && createdAt < joinedAt)
    .find((agent) => !chatsOf(agent).some(({ id }) => chats.messageStore.lastHumanAuthor(id, Number.MAX_SAFE_INTEGER)));
  if (!manager || team.length < 2) return;

  const own = chatsOf(manager).filter(({ members }) => agentIdsOf(members).every((id) => id === manager.id));
  agents.archive(manager.id);
  // A task's room has the task's id: removed for good, it could never be opened again.
  for (const { id, settings } of own) if (!settings.defaultRoom && !tasks.get(id)) chats.remove(id);
  log.info('own first-run Manager retired', { agentId: manager.id, chats: own.length });
});
