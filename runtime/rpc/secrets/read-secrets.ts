import { dropUndefined } from '../../../common/columns.ts';
import type { Listed, SecretFacts } from '../../../common/records/secret.ts';
import { callingAgentId } from '../../../common/rpc.ts';
import { guarded } from '../../../machine/log/log.ts';
import { appCredentialIds } from '../../security/secrets/app-credential-ids.ts';
import { exportSecrets } from '../../security/secrets/export/export-secrets.ts';
import { addImportReviewTask } from '../../security/secrets/import/import-review.ts';
import { importSecrets } from '../../security/secrets/import/import-secrets.ts';
import type { Services } from '../../services.ts';
import type { Handler } from '../registrar.ts';

export const listSecrets: Handler<'secrets.list'> = (_, { services }) =>
  markUsedByApp(services, services.secrets.list());

export const listSecretGroups: Handler<'secrets.groups'> = (_, { services }) =>
  markUsedByApp(services, services.secrets.groups());

export const getSecretFolder: Handler<'secrets.folder'> = (_, { services: { secretFiles } }) => ({
  missing: secretFiles.missing(),
  notices: secretFiles.notices(),
});

function markUsedByApp<Entry extends SecretFacts>(services: Services, entries: Entry[]): Listed<Entry>[] {
  const used = appCredentialIds(services);
  return entries.map((entry) => secretView(entry, used.has(entry.id)));
}

/** The count of uses only orders the agents' catalog; no page shows it. */
export function secretView<Entry extends SecretFacts>(entry: Entry, usedByApp = false): Listed<Entry> {
  return dropUndefined({ ...entry, uses: undefined, usedByApp: usedByApp || undefined });
}

export const getInputLog: Handler<'secrets.inputLog'> = ({ id }, { services }) => services.secrets.inputLog(id);

export const approveInput: Handler<'secrets.inputApprove'> = ({ id }, { services }) =>
  services.secrets.inputLog(id, true);

export const importSecretsText: Handler<'secrets.import'> = async ({ text, fileName }, { services }) => {
  const summary = await importSecrets(services.secrets, text, { fileName, now: services.clock.now() });
  return guarded(services.log, 'import review not given', () => addImportReviewTask(services, summary)) ?? summary;
};

export const exportSecretsFile: Handler<'secrets.export'> = ({ ids }, { services, scope }) => {
  const byAgent = callingAgentId(scope) !== undefined;
  const withoutPayment = byAgent && services.security.current().mode !== 'trust';
  return exportSecrets(services, { ids, byAgent, withoutPayment });
};
