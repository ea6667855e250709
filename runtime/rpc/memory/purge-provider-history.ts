import { rejectParam } from '../../../common/fields/params.ts';
import type { Handler } from '../registrar.ts';

export const purgeProviderHistory: Handler<'privacy.purgeProviderHistory'> = (params, { services }) => {
  if (!params.confirm) rejectParam('confirm', 'true (deleting the provider history cannot be undone)');
  return services.privacy.purgeProviderHistory(params.accountId);
};
