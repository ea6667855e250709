// Outside members: agents let in with a token are "ext:api:<key>:<name>"; every other "ext:" id is a contact.
import { isHumanId } from '../ids.ts';

export function isExternalId(id: string): boolean {
  return id.startsWith('ext:');
}

export function isExternalAgentId(id: unknown): id is string {
  return typeof id === 'string' && id.startsWith('ext:api:') && id.split(':').length === 4;
}

export function lastIdPart(id: string): string {
  return id.slice(id.lastIndexOf(':') + 1);
}

export function externalName(id: string): string {
  return lastIdPart(id).trim() || 'External-agent';
}

/** The owner, a colleague or an outside contact: somebody who is no program. */
export function isPersonLike(id: string): boolean {
  return isHumanId(id) || (isExternalId(id) && !isExternalAgentId(id));
}
