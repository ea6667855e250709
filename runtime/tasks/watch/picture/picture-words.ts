import { humanId, isPersonId } from '../../../../common/ids.ts';
import { brief } from '../../../../common/text/cut-text.ts';
import { clockTime } from '../../../../common/time/format-time.ts';
import { localDate } from '../../../../common/time/local-time.ts';
import type { Services } from '../../../services.ts';
import { knownMemberName } from '../../../visibility/member-names.ts';

/** "03/02, 14:05" */
export function pictureTime(at: number, zone: string): string {
  const [, month, day] = localDate(at, zone).split('-');
  return `${day}/${month}, ${clockTime(at, zone)}`;
}

export function ownerName(services: Services): string {
  return knownMemberName(services, humanId) ?? 'the person';
}

export function pictureName(services: Services, memberId = humanId): string {
  if (memberId === humanId) return `${ownerName(services)} (person)`;
  const colleague = isPersonId(memberId) && services.people.nameOf(memberId);
  return colleague ? `${colleague} (person)` : (services.agents.get(memberId)?.name ?? 'someone');
}

/** Masks before it cuts: half a secret would not be recognised any more. */
export function excerpt(services: Services, text: string, max: number): string {
  return brief(services.secrets.redact(text), max);
}
