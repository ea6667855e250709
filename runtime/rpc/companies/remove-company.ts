import { throwUnavailable } from '../../../common/errors.ts';
import { listCompanies } from '../../../machine/companies/companies.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { ifBuilt } from '../../not-built.ts';
import type { Handler } from '../registrar.ts';

export const removeCompany: Handler<'companies.remove'> = async ({ id }, { services }) => {
  const { host, devices, log } = services;
  if (!host.removeCompany || !host.app.companies) {
    throwUnavailable('Companies are removed only in the desktop app.');
  }
  const companies = listCompanies(host.app);
  const company = companies.find((each) => each.id === id);
  // The desktop never removes the only one.
  if (company?.current && companies.length > 1) {
    await guardedAsync(log, 'linked PCs not told of the removal', () => ifBuilt(devices)?.bye('left'));
  }
  return host.removeCompany({ id, name: company?.label });
};
