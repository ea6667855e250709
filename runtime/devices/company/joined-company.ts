import { humanId } from '../../../common/ids.ts';
import type { Services } from '../../services.ts';
import { skipFirstAnswer } from '../../storage/first-answer-store.ts';
import { isMembersPc } from '../../sync/members/companys-part.ts';
import { personHere } from '../../sync/members/seat.ts';
import { companySetUp } from '../company-set-up.ts';

/** A device that joined a company needs no first run of its own. */
export function joinedCompany(
  services: Pick<Services, 'clock' | 'db' | 'kv' | 'settings'>,
  company: string,
  person = '',
): void {
  const { settings, db } = services;
  const { profile } = settings.get();
  // One of the company's own PCs would else name it anew for all, where its person had called theirs something later.
  const takesName = !isMembersPc(db) || !profile.company.trim();
  settings.update({
    profile: {
      ...(takesName && company && { company }),
      // A partner's stands in their own entry: here it would be the owner's new one, on every PC.
      ...(personHere(db) === humanId && !profile.name.trim() && person && { name: person.trim().slice(0, 80) }),
    },
    onboarding: { completed: true, step: 'done' },
  });
  companySetUp(services);
  skipFirstAnswer(services);
}
