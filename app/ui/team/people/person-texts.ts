import type { Person } from '../../../../common/records/person.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';

const statusWords = { active: undefined, invited: 'Invited', revoked: 'Has left' };

/** "Design lead · Invited" */
export function personLine({ title, status }: Person): string {
  return presentTexts([title, statusWords[status]]).join(' · ');
}
