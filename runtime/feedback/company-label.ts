import { basename } from 'node:path';
import { samePath } from '../../machine/files/path-keys.ts';
import type { Services } from '../services.ts';

/** The word by which the maker tells the companies of one PC apart. None where there is only one. */
export function companyLabel({ host, paths }: Pick<Services, 'host' | 'paths'>): string | undefined {
  const { companies } = host.app;
  if (!companies) return undefined;
  return samePath(companies.first, paths.data) ? 'first' : basename(paths.data);
}
