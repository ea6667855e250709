import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError, throwBadRequest, throwNotFound } from '../../../common/errors.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import { secretMethods } from '../../../common/methods/secrets.ts';
import type { FillChoice, Listed, SecretFacts } from '../../../common/records/secret.ts';
import { callingAgentId } from '../../../common/rpc.ts';
import type { SecretUse } from '../../../common/secrets/secret-uses.ts';
import { registrableDomain } from '../../net/sites.ts';
import { exportsPasswords } from '../../security/agent-need.ts';
import { captureSecret } from '../../security/secrets/capture/capture-secret.ts';
import { secretsFromMessage } from '../../security/secrets/capture/secrets-from-message.ts';
import { entryNames } from '../../security/secrets/entry-names.ts';
import { exportSecrets } from '../../security/secrets/export/export-secrets.ts';
import { importAndReview } from '../../security/secrets/import/import-review.ts';
import { usesOfSecrets } from '../../security/secrets/uses-of-secrets.ts';
import type { Services } from '../../services.ts';
import { signerOfCall } from '../callers/who-calls.ts';
import { type Handler, registrar } from '../registrar.ts';

const listSecrets: Handler<'secrets.list'> = (_, { services }) => withUses(services, services.secrets.list());

const listSecretGroups: Handler<'secrets.groups'> = (_, { services }) => withUses(services, services.secrets.groups());

const getSecretFolder: Handler<'secrets.folder'> = (_, { services: { secretFiles } }) => ({
  missing: secretFiles.missing(),
  notices: secretFiles.notices(),
});

const getInputLog: Handler<'secrets.inputLog'> = ({ id }, { services }) => services.secrets.inputLog(id);

const approveInput: Handler<'secrets.inputApprove'> = ({ id }, { services }) => services.secrets.inputLog(id, true);

const importSecretsText: Handler<'secrets.import'> = ({ text, fileName }, { services }) =>
  importAndReview(services, text, fileName);

const exportSecretsFile: Handler<'secrets.export'> = ({ ids }, { services, scope }) => {
  const byAgent = callingAgentId(scope) !== undefined;
  const withoutPayment = byAgent && services.security.current().mode !== 'trust';
  return exportSecrets(services, { ids, byAgent, withoutPayment });
};

const getFillChoices: Handler<'secrets.fillChoices'> = ({ url }, { services }) => {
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
const getFillLogin: Handler<'secrets.fillLogin'> = async (params, { scope, services: { secrets } }) => {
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

const storeSecret: Handler<'secrets.save'> = async (params, { services: { secrets } }) => {
  const request = { ...params };
  const { id, value } = request;
  const storedKind = secrets.store.secret(id)?.kind;
  if ((request.kind ?? storedKind) === 'input-sequence') {
    if (value || storedKind !== 'input-sequence') {
      throwBadRequest(
        'An input recording is made on the device (an agent asks you to record it); here only its name and purpose change.',
      );
    }
  } else if (value?.trim() === '') rejectParam('value', 'a non-empty string');
  return secretView(await secrets.save(request));
};

const storeSecretGroup: Handler<'secrets.saveGroup'> = async (params, { services }) => {
  const { group, fields } = await services.secrets.saveGroup({ ...params });
  return { group: secretView(group), fields: fields.map((field) => secretView(field)) };
};

const deleteSecret: Handler<'secrets.delete'> = ({ id }, { services }) => {
  services.secrets.remove(id);
  return { ok: true };
};

const deleteSecretGroup: Handler<'secrets.deleteGroup'> = ({ id }, { services }) => {
  services.secrets.removeGroup(id);
  return { ok: true };
};

const captureForChat: Handler<'secrets.capture'> = (params, { services }) => captureSecret(services, { ...params });

const captureFromMessage: Handler<'secrets.fromMessage'> = ({ messageId, value, as }, context) =>
  secretsFromMessage(context.services, signerOfCall(context), messageId, value, as);

export const registerSecretsRpc = registrar(secretMethods, {
  'secrets.capture': { agent: 'accounts', secure: true, run: captureForChat },
  'secrets.fromMessage': { agent: 'accounts', secure: true, run: captureFromMessage },
  'secrets.list': { agent: 'open', secure: true, run: listSecrets },
  'secrets.save': { agent: 'accounts', secure: true, run: storeSecret },
  'secrets.import': { agent: 'accounts', secure: true, run: importSecretsText },
  'secrets.export': {
    agent: exportsPasswords('Write stored passwords as plain text into a file'),
    secure: true,
    run: exportSecretsFile,
  },
  'secrets.folder': { agent: 'open', secure: true, run: getSecretFolder },
  'secrets.inputLog': { agent: 'open', secure: true, run: getInputLog },
  'secrets.inputApprove': { agent: 'person', secure: true, run: approveInput },
  'secrets.delete': { agent: 'accounts', secure: true, run: deleteSecret },
  'secrets.groups': { agent: 'open', secure: true, run: listSecretGroups },
  'secrets.saveGroup': { agent: 'accounts', secure: true, run: storeSecretGroup },
  'secrets.deleteGroup': { agent: 'accounts', secure: true, run: deleteSecretGroup },
  'secrets.fillChoices': { agent: 'open', secure: true, run: getFillChoices },
  'secrets.fillLogin': { agent: 'person', secure: true, run: getFillLogin },
});

function withUses<Entry extends SecretFacts>(services: Services, entries: Entry[]): Listed<Entry>[] {
  const uses = usesOfSecrets(services);
  return entries.map((entry) => secretView(entry, uses.get(entry.id)));
}

/** The count of uses only orders the agents' catalog; no page shows it. */
function secretView<Entry extends SecretFacts>(entry: Entry, usedBy?: Iterable<SecretUse>): Listed<Entry> {
  return dropUndefined({ ...entry, uses: undefined, usedBy: usedBy && [...usedBy] });
}
