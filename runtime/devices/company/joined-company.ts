import { skipFirstAnswer } from '../../prompts/onboarding/first-answer-store.ts';
import type { Services } from '../../services.ts';
import { companySetUp } from '../company-set-up.ts';

/** A device that joined a company needs no first run of its own. */
export function joinedCompany(services: Services, company: string, person = ''): void {
  const { settings } = services;
  const { profile } = settings.get();
  settings.update({
    profile: {
      ...(!profile.company.trim() && company && { company }),
      ...(!profile.name.trim() && person && { name: person.trim().slice(0, 80) }),
    },
    onboarding: { completed: true, step: 'done' },
  });
  companySetUp(services);
  skipFirstAnswer(services);
}
