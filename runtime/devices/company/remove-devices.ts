import { broughtInBy } from '../../../common/devices/brought-in.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import { plansForMembers } from '../../sync/members/plans-for-members.ts';
import type { CompanyIsland } from './company-island.ts';

/**
 * Removes devices, and of what they had brought in those that the person chose: with a device its person too, who may be
 * made up, unless they have another.
 */
export async function removeDevices(
  services: Pick<Services, 'numbers' | 'people' | 'pcs' | 'accounts' | 'kv' | 'notifications'>,
  island: Pick<CompanyIsland, 'remove'>,
  ids: readonly string[],
  chosen: readonly string[] = [],
): Promise<void> {
  const { numbers, people, pcs } = services;
  const makers = ids.flatMap((id) => numbers.deviceByRef(id)?.n ?? []);
  const letIn = broughtInBy(numbers.devices(), makers).map(({ ref }) => ref);
  const also = letIn.filter((id) => chosen.includes(id));
  const ownersOf = (devices: readonly string[]) =>
    new Set(devices.flatMap((id) => numbers.deviceByRef(id)?.user ?? []));
  const [owners, others] = [ownersOf(ids), ownersOf(also)];
  await island.remove([...ids, ...also]);
  tellKeptLogins(
    services,
    [...ids, ...also].flatMap((id) => {
      const { kind, name, personId } = pcs.store.get(id) ?? {};
      const hadPlans = !personId || people.repo.get(personId)?.scopes.plans;
      return kind === 'pc' && name && hadPlans ? (pcs.nameOf(id) ?? name) : [];
    }),
  );
  const left = new Set(numbers.devices().map(({ user }) => user));
  for (const user of others) {
    const { ref = '', status } = numbers.user(user) ?? {};
    if (!owners.has(user) && !left.has(user) && status !== 'removed' && people.get(ref)?.owner === false)
      people.revoke(ref);
  }
  services.kv.toDisk();
}

const maxNamedPlans = 5;

/** The sign-ins of plans that a removed PC was given work on there: only their provider ends them. */
function tellKeptLogins(
  { accounts, kv, notifications }: Pick<Services, 'accounts' | 'kv' | 'notifications'>,
  pcNames: readonly string[],
): void {
  // An employer's plans are for the employer to end.
  const logins = plansForMembers({ accounts, kv }).map(({ label, email }) => (email ? `${label} (${email})` : label));
  if (pcNames.length === 0 || logins.length === 0) return;
  const more = logins.length > maxNamedPlans ? [countOf(logins.length - maxNamedPlans, 'other plan')] : [];
  notifications.notify('this PC', {
    kind: 'important',
    title: `${pcNames.join(', ')} may still use the company's plans`,
    body: `It was given the sign-ins of ${[...logins.slice(0, maxNamedPlans), ...more].join(', ')}. They work there until you sign out everywhere at the provider, and sign in here again.`,
    route: '#/settings/models',
  });
}
