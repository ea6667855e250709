// Outside members: agents let in with a token are "ext:api:<key>:<name>"; every other "ext:" id is a contact.
import { isHumanId } from '../ids.ts';
import { withoutEnd } from '../text/without-end.ts';

const maxSafeName = 40;

export function isExternalId(id: string): boolean {
  return id.startsWith('ext:');
}

export function isExternalAgentId(id: unknown): id is string {
  return typeof id === 'string' && id.startsWith('ext:api:') && id.split(':').length === 4;
}

export function isAutomaticSender(id: string): boolean {
  return isExternalAgentId(id) && id.startsWith('ext:api:auto-');
}

export function lastIdPart(id: string): string {
  return id.slice(id.lastIndexOf(':') + 1);
}

export function externalName(id: string): string {
  return lastIdPart(id).trim() || 'External-agent';
}

const passedOnStart = 'ext:passed-on:';

/** Who wrote what the owner passed on into a chat. They are no member there. */
export function passedOnId(name: string): string {
  return `${passedOnStart}${name}`;
}

export function isPassedOnId(id: string): boolean {
  return id.startsWith(passedOnStart);
}

/** How texts for agents name an outside member. */
export function externalLabel(id: string): string {
  const name = lastIdPart(id).trim();
  if (isAutomaticSender(id)) return `${name || 'Automatic sender'} (automatic sender, not a person)`;
  if (isExternalAgentId(id)) return `${name || 'External agent'} (external agent)`;
  return name ? `${name} (external contact)` : 'External contact';
}

/** A given name as the last part of a member id. */
export function externalSafeName(name: string, fallback = 'External-agent'): string {
  const plain = name
    .normalize('NFKD')
    .replace(/\s+/g, '-')
    .replace(/[^\w.-]/g, '')
    .replace(/-+/g, '-')
    .replace(/^[-.]+/, '');
  return withoutEnd(plain.slice(0, maxSafeName), /[-.]/) || fallback;
}

/** The owner, a colleague or an outside contact: somebody who is no program. */
export function isPersonLike(id: string): boolean {
  return isHumanId(id) || (isExternalId(id) && !isExternalAgentId(id));
}
