import { attempt } from '../../common/attempt.ts';
import { externalLabel, externalName, isExternalId } from '../../common/chats/external-ids.ts';
import { humanId, isOtherHuman, systemId } from '../../common/ids.ts';
import type { Services } from '../services.ts';
import { isMailSender } from './colleague-ids.ts';

/** A member's own name; nothing when it has none or is unknown, so that each text picks its own words. */
export function knownMemberName(
  services: Pick<Services, 'settings' | 'agents' | 'people'>,
  memberId: string,
): string | undefined {
  if (memberId === humanId) return services.settings.get().profile.name.trim() || undefined;
  if (isExternalId(memberId)) return externalName(memberId);
  return isOtherHuman(memberId) ? services.people.nameOf(memberId) : services.agents.get(memberId)?.name;
}

/** How texts for agents name a member. */
export function memberDisplayName(
  services: Pick<Services, 'settings' | 'agents' | 'people'>,
  memberId: string,
): string {
  if (memberId === systemId) return 'Tamsel';
  if (isExternalId(memberId)) return externalLabel(memberId);
  if (isMailSender(memberId)) return 'the sender of a mail';
  const name = knownMemberName(services, memberId);
  if (name !== undefined) return name;
  if (memberId === humanId) return 'the person';
  return isOtherHuman(memberId) ? 'a colleague' : memberId;
}

/** The owner's name. */
export function personName({ settings }: Pick<Services, 'settings'>): string {
  return attempt(() => settings.get().profile.name.trim()) || 'the person';
}

/** The name of whoever sits at this PC: the owner, but for a partner's. */
export function nameHere(services: Pick<Services, 'settings' | 'people' | 'pcs'>): string {
  const id = services.pcs.person();
  return (id !== humanId && services.people.nameOf(id)) || personName(services);
}
