import { isPlaceholderName } from '../../../common/org/placeholder-name.ts';
import type { Services } from '../../services.ts';

/** As other devices read it; empty while nobody has named the company. */
export function companyName({ settings }: Pick<Services, 'settings'>): string {
  const name = settings.get().profile.company.trim().slice(0, 80);
  return isPlaceholderName(name) ? '' : name;
}
