import { callingAgentId } from '../../../common/rpc.ts';
import { guarded } from '../../../machine/log/log.ts';
import { exportSecrets } from '../../security/secrets/export/export-secrets.ts';
import { addImportReviewTask } from '../../security/secrets/import/import-review.ts';
import { importSecrets } from '../../security/secrets/import/import-secrets.ts';
import type { Handler } from '../registrar.ts';

export const importSecretsText: Handler<'secrets.import'> = async ({ text, fileName }, { services }) => {
  const summary = await importSecrets(services.secrets, text, { fileName, now: services.clock.now() });
  return guarded(services.log, 'import review not given', () => addImportReviewTask(services, summary)) ?? summary;
};

export const exportSecretsFile: Handler<'secrets.export'> = ({ ids }, { services, scope }) => {
  const byAgent = callingAgentId(scope) !== undefined;
  const withoutPayment = byAgent && services.security.current().mode !== 'trust';
  return exportSecrets(services, { ids, byAgent, withoutPayment });
};
