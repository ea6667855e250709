import { plansLabel } from '../../../common/devices/crossings.ts';
import { humanId } from '../../../common/ids.ts';
import { ownHomeProvider } from '../../../common/models/coding-agents.ts';
import type { Account } from '../../../common/records/account.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { OpenDirectChatNeeds } from '../../org/chats/direct/open-direct-chat.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import type { Services } from '../../services.ts';
import { originOf } from '../../visibility/company-chats.ts';

/** The company's own plans whose sign-ins go to its members' PCs. */
export function plansForMembers(services: Pick<Services, 'accounts' | 'kv'>): Account[] {
  return services.accounts
    .list()
    .filter(
      ({ id, auth, provider, thisPcOnly }) =>
        auth === 'cli' && ownHomeProvider(provider) && !thisPcOnly && !originOf(services, 'accounts', id),
    );
}

/** Those that go to the PCs of that member: all or none, as the owner has ticked. */
export function plansOf(services: Pick<Services, 'accounts' | 'kv' | 'people'>, personId: string): Account[] {
  return services.people.repo.get(personId)?.scopes.plans ? plansForMembers(services) : [];
}

const told = 'plans.missed';
const howToShare = (person: string) =>
  `There it works only on a plan that you share: sign in with one under Settings › Models, leave “On all PCs of this company” on, and tick “${plansLabel}” under Team › ${person} › Edit.`;
const tagOf = (pcId: string) => `plan-missed:${pcId}`;

/**
 * An agent that works on a member's PC runs there on the company's plans alone. Where there is none, whoever can share one
 * is told, once for each such PC.
 */
export function tellOfMissedPlans(
  services: OpenDirectChatNeeds & Pick<Services, 'log' | 'bus' | 'pcs' | 'notifications' | 'accounts'>,
): () => void {
  const { accounts, bus, chats, kv, clock, log, notifications, agents, pcs, people } = services;

  function look(): void {
    if (accounts.demo || !pcs.keepsCompanyDuties()) return;
    for (const { id, name, deviceId } of agents.list()) {
      const pc = deviceId && !pcs.isThisPc(deviceId) ? pcs.store.get(deviceId) : undefined;
      const personId = pc && pcs.memberAt(pc);
      if (!pc || pc.status === 'revoked' || personId === undefined) continue;
      if (plansOf(services, personId).some(({ enabled }) => enabled)) {
        kv.delete(told, pc.id);
        continue;
      }
      if (kv.has(told, pc.id)) continue;
      const help = howToShare(people.nameOf(personId) ?? pcs.nameOf(pc.id) ?? 'them');
      const title = `${name} has no model on ${pcs.nameOf(pc.id)}`;
      // The notice is gone in a moment, and this is said once.
      chats.status(openDirectChat(services, humanId, id), { type: 'note', text: `${title}. ${help}` });
      notifications.notify(
        { person: humanId },
        {
          kind: 'important',
          title,
          body: help,
          route: '#/settings/models',
          tag: tagOf(pc.id),
        },
      );
    }
  }

  const follow = () => guarded(log, 'missed plans not told', look);
  const stops = [
    bus.on('agent.upserted', ({ deviceId }) => deviceId && follow()),
    bus.on('account.upserted', ({ auth }) => auth === 'cli' && follow()),
    bus.on('account.removed', follow),
    bus.on('person.upserted', follow),
    // Also when another of the owner's PCs has told it.
    bus.on('notify', (notice) => {
      const pc = pcs.linked().find(({ id }) => 'tag' in notice && notice.tag === tagOf(id));
      if (pc) kv.set(told, pc.id, true, clock.now());
    }),
  ];
  follow();
  return () => {
    for (const stop of stops) stop();
  };
}
