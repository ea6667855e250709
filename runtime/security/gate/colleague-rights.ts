// What a turn may do that is for a colleague, in either mode. The settings may hold more back, but open nothing here.
import { join } from 'node:path';
import { ownerEntryId } from '../../../common/ids.ts';
import {
  defaultSecurity,
  type GateCapability,
  type SecuritySettings,
} from '../../../common/security/security-settings.ts';
import { isMailSender, isOutsider } from '../../visibility/colleague-ids.ts';
import type { GatePlaces } from '../agent-places.ts';
import { type Rights, rightsOf } from '../security-verdict.ts';
import type { GateRequest } from './gate-request.ts';
import { permissionRules } from './permission-rules.ts';

/** Nothing is open, and nothing is closed either. */
export const everythingAsks: Rights = {
  ...rightsOf(defaultSecurity('secure')),
  isSecure: false,
  web: 'ask',
  team: 'ask',
};

/** Reading in the web is open. Without a yes, files are only those that the colleague sees, and the workspace to read. */
export const colleagueRights: Rights = { ...everythingAsks, web: 'yes' };

/** Whether the owner is asked each time anew. */
export function isAskedEachTime(capability: GateCapability, people: readonly string[]): boolean {
  const { always } = permissionRules[capability];
  return always === 'never' || (always === 'not for outsiders' && people.some(isOutsider));
}

export function isNeverForMail(name: string): boolean {
  return Object.entries(permissionRules).some(
    ([capability, { always }]) => capability === name && always === 'not for mail',
  );
}

/**
 * Whether the owner may allow these people such steps for good: no outsider changes what was there, or is told more, and a
 * mail gets its answer only at the address that was named, and its words to the members who were.
 */
export function mayAllowForGood(
  {
    capability,
    file,
    opens,
    replyTo,
    hearer,
  }: Pick<GateRequest, 'capability' | 'file' | 'opens' | 'replyTo' | 'hearer'>,
  people: readonly string[],
): boolean {
  if (people.some(isMailSender) && isNeverForMail(capability)) return replyTo !== undefined || hearer !== undefined;
  if (isAskedEachTime(capability, people) || (file === 'there' && people.some(isOutsider))) return false;
  return !opens || (opens.isLink && opens.tells.length === 0);
}

/**
 * The places that the turn reads, in place of its agent's; of what it writes, `others-files.ts` decides. Among outsiders only a
 * mailbox, which is the owner's, opens the workspace. On a member's PC the notes are the member's own.
 */
export function placesFor(people: readonly string[], places: GatePlaces): GatePlaces {
  const { data, workspace, resources, temp } = places;
  const isWithin = people.every((id) => !isOutsider(id) || isMailSender(id));
  const notes = people.includes(ownerEntryId) ? [] : [join(data, 'memory')];
  return { ...places, open: { write: [], read: [...notes, ...(isWithin ? [workspace, temp] : []), resources] } };
}

/**
 * What a coding agent's own tools may do without asking in such a turn. What the owner allowed for good is asked about, and
 * an outsider's turn opens no page by itself: the gate looks at each address.
 */
export function engineSecurityFor(people: readonly string[], { web, webDomains }: SecuritySettings): SecuritySettings {
  const reached = people.some(isOutsider) && web !== 'ask' ? ({ web: 'chosen' } as const) : { web, webDomains };
  const { isSecure: _, ...rights } = colleagueRights;
  return { ...rights, mode: 'secure', ...reached };
}
