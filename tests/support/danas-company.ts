import { testCompany } from './test-company.ts';

/** The test company of the owner Dana, in Berlin, where it is Monday 2 March, 10:00. */
export async function danasCompany(standIns: Parameters<typeof testCompany>[0] = {}) {
  const company = await testCompany(standIns);
  const zone = 'Europe/Berlin';
  company.s.settings.update({ profile: { name: 'Dana', timezone: zone } });
  return { ...company, zone, now: company.s.clock.now() };
}
