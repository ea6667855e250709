import type { Person } from '../../../../common/records/person.ts';
import type { PersonText } from '../../../../common/records/person-columns.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';

/** In the form, and on the colleague's page, which shows all but the title among the facts. */
export const personTextLabels: Record<PersonText, string> = { title: 'Title' };

const statusWords = { active: undefined, invited: 'Invited', revoked: 'Has left' };

/** "Design lead · Invited" */
export function personLine({ title, status }: Person): string {
  return presentTexts([title, statusWords[status]]).join(' · ');
}
