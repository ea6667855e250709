import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import type { FillChoice } from '../../../common/records/secret.ts';
import { registrableDomain } from '../../net/sites.ts';
import { entryNames } from '../../security/secrets/entry-names.ts';
import type { Handler } from '../registrar.ts';

export const getFillChoices: Handler<'secrets.fillChoices'> = ({ url }, { services }) => {
  const pageSite = registrableDomain(url);
  const logins = services.secrets.store.groups().filter(({ kind }) => kind === 'login');
  const names = entryNames(services.secrets, logins);
  return logins
    .map(({ id, label, source }, at): FillChoice => {
      const site = source ?? undefined;
      const suggested = (pageSite && registrableDomain(site ?? '') === pageSite) || undefined;
      return dropUndefined({ id, label: names[at] ?? label, site, suggested });
    })
    .sort((a, b) => Number(b.suggested ?? false) - Number(a.suggested ?? false) || a.label.localeCompare(b.label));
};

/** The one method that answers with stored values, so only the desktop app's own connection may call it. */
export const getFillLogin: Handler<'secrets.fillLogin'> = async (params, { scope, services: { secrets } }) => {
  if (scope.kind !== 'owner' || !scope.main || scope.agentId) {
    throw new OstrelError('forbidden', "Logins are filled in the PC's own browser.");
  }
  const { id, url } = params;
  const fields = secrets.store.group(id)?.kind === 'login' ? secrets.store.fieldsOf(id) : [];
  if (fields.length === 0) throwNotFound('Login', { id });
  const useField = (name: string) => {
    const row = fields.find(({ field }) => field === name);
    return row && secrets.use(row.id, humanId, registrableDomain(url));
  };
  return dropUndefined({ username: await useField('username'), password: await useField('password') });
};
