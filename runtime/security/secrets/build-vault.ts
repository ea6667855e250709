import type { AppToken } from '../../../common/app-token.ts';
import { OstrelError } from '../../../common/errors.ts';
import { isOwnWindowOrDevice } from '../../../common/rpc.ts';
import type { Services } from '../../services.ts';
import { callerScopeNow } from '../../visibility/caller.ts';
import { personName } from '../../visibility/member-names.ts';
import { refuseOldKey } from '../start-address.ts';
import { siteRefusal } from './foreign-site.ts';
import { looseningRefusal, secretRefusal } from './secret-refusal.ts';
import { SecretVault } from './secret-vault.ts';
import { isStaleCipher } from './vault/load-secrets.ts';

/** The vault enters the container only when it knows every value: nothing built after it can send one unmasked. */
export async function buildVault(
  services: Pick<
    Services,
    'clock' | 'log' | 'paths' | 'host' | 'db' | 'kv' | 'settings' | 'numbers' | 'security' | 'agents' | 'people'
  >,
  { launchToken, personToken }: { launchToken: AppToken; personToken?: AppToken },
): Promise<SecretVault> {
  const { db, kv, host, clock, log, paths } = services;
  const vault = new SecretVault({
    db,
    host,
    clock,
    log,
    refuse: (ref, yes, place) =>
      secretRefusal(services.security.current(), ref, yes.agentId, personName(services)) ??
      siteRefusal(services, vault.find(ref.id), place, yes),
    guardLoosening(change) {
      const scope = callerScopeNow();
      refuseOldKey(services, scope);
      if (scope && isOwnWindowOrDevice(scope)) return;
      const refusal = looseningRefusal(services.security.current(), change, personName(services));
      if (refusal) throw new OstrelError('forbidden', refusal);
    },
    staleCipher: process.platform === 'linux' && host.keyHost === 'desktop' ? isStaleCipher : undefined,
  });
  await vault.init();
  await vault.maskRuntimeValues({
    dataDir: paths.data,
    companies: host.app.companies,
    ownTokens: [launchToken, personToken].filter((token) => token !== undefined),
    readWakePrivateKey: () => kv.get<{ pkcs8?: string }>('device', 'wake')?.pkcs8,
  });
  return vault;
}
