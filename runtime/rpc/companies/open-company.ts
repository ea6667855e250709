import { throwUnavailable } from '../../../common/errors.ts';
import type { Handler } from '../registrar.ts';

export const openCompany: Handler<'companies.open'> = (params, { services: { host } }) => {
  const { id = null, create, start } = params;
  if (!host.openCompany || !host.app.companies) throwUnavailable('Other companies open only in the desktop app.');
  return host.openCompany(create ? { id, create, start } : { id });
};
