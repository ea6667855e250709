import { capitalized } from '../../../../common/text/cut-text.ts';
import { withoutEnd } from '../../../../common/text/without-end.ts';
import { joined } from '../../../../common/text/wording.ts';
import type { Services } from '../../../services.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';

/** Why the work router placed a task where it did. */
export interface RouterReasons {
  why: string;
  /** The decision backend that answered, or "none". */
  by: string;
  /** The model found no fitting target. */
  unsure?: true;
  /** No usable answer came. */
  failed?: true;
  second?: { id: string; why?: string };
  /** The fallback rule that placed it. */
  rule?: 'space' | 'personal';
}

const placerRoles = { space: '(lead of this space)', personal: '(personal manager)' };

export function routedWhy(
  services: Services,
  to: string,
  { why, unsure, failed, second, rule }: RouterReasons,
): string {
  if (!unsure && !failed) return why;
  const placer = joined(' ', [memberDisplayName(services, to), rule && placerRoles[rule]]);
  if (failed) return `Not placed – the router did not answer (${why}). ${capitalized(placer)} places it.`;

  const doubt = withoutEnd(why, /[.!]/);
  const text = doubt ? `Unsure – ${placer} decides: ${doubt}.` : `Unsure – ${placer} places it.`;
  if (!second) return text;
  const secondWhy = second.why?.replace(/^.+? [–-] /, '').replace(/\.$/, '');
  return `${text} Closest: ${memberDisplayName(services, second.id)}${secondWhy ? ` (${secondWhy})` : ''}.`;
}
