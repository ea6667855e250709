import { readId, rejectParam } from '../../../common/fields/params.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { is, nullable, takesOnly } from '../schema.ts';

const purgeParams = takesOnly("Deletes the session histories of one of the app's own Claude Code accounts.", {
  accountId: is.id,
  confirm: nullable(is.boolean),
});

export function registerPrivacyRpc(registry: RpcRegistry): void {
  const rule = { agent: 'setup', secure: true, params: purgeParams } as const;
  registry.add('privacy.purgeProviderHistory', rule, (params, { services }) => {
    if (params.confirm !== true) rejectParam('confirm', 'true (deleting the provider history cannot be undone)');
    return services.privacy.purgeProviderHistory(readId(params, 'accountId'));
  });
}
