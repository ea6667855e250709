import type { KeyVariable } from '../../../../../common/models/providers.ts';
import { providerKeyVariables, providerName } from '../../../../../common/models/providers.ts';
import { Button } from '../../../controls/button.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { showToast } from '../../../controls/notices/toasts.ts';
import { accountList } from '../../../data/models.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';

/** Offers a key variable of the runtime's environment that no account reads yet. */
export function EnvKeyRow({ envVar }: { envVar: KeyVariable }) {
  const [busy, run] = useBusyAction();
  const provider = providerKeyVariables[envVar];
  const accounts = accountList.value;
  if (provider === 'ollama' || accounts.some((account) => account.auth === 'env' && account.envVar === envVar))
    return null;
  const connected = accounts.some((account) => account.provider === provider && account.auth !== 'env');

  async function connect(): Promise<void> {
    await rpc.call('accounts.add', { provider, envVar });
    showToast({
      title: `${providerName(provider)} connected`,
      body: `Tamsel reads the key from ${envVar} while it runs and never stores it.`,
    });
  }

  return (
    <SettingsRow
      icon="key"
      label={providerName(provider)}
      hint={`Key in ${envVar}${connected ? ' · already connected with another key' : ''}`}
    >
      <Button busy={busy} disabled={!canCall('accounts.add')} onClick={() => run(connect)}>
        Use
      </Button>
    </SettingsRow>
  );
}
