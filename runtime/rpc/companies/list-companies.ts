import { companiesHere, factsOf } from '../../companies/company-facts.ts';
import type { Handler } from '../registrar.ts';

export const listCompaniesWithFacts: Handler<'companies.list'> = async ({ facts }, { services, signal }) => {
  const companies = companiesHere(services);
  if (!facts) return { companies };
  const asked = companies.map(async (company) =>
    company.current ? company : { ...company, ...(await factsOf(company, signal)) },
  );
  return { companies: await Promise.all(asked) };
};
