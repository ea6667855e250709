import type { Services } from '../../services.ts';

const placeholder = /^(company[- ]\d+|first|first company|unnamed company)$/i;

/** As other devices read it; empty while nobody has named the company. */
export function companyName({ settings }: Pick<Services, 'settings'>): string {
  const name = settings.get().profile.company.trim().slice(0, 80);
  return placeholder.test(name) ? '' : name;
}
