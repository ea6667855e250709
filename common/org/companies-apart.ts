import { toldApart } from '../named.ts';
import type { Company } from '../records/company.ts';

/** What to call each company of a PC where they stand together: a copy has the name of its original. */
export function companiesApart<One extends Pick<Company, 'id' | 'label'>>(
  companies: readonly One[],
  nameOf: (company: One) => string = ({ label }) => label,
): string[] {
  return toldApart(companies, nameOf, [({ id }) => id ?? 'first company']);
}
