import { OstrelError } from '../../../common/errors.ts';
import { systemId } from '../../../common/ids.ts';
import { secretHandle, secretHandleIds, secretHandlePattern } from '../../../common/secrets/secret-handles.ts';
import { ReconnectNeeded } from '../../outside/reconnect-needed.ts';
import type { SecretVault } from '../../security/secrets/secret-vault.ts';

/** The text with the secrets that it names. `host` is where they go. */
export async function resolveHandles(secrets: Pick<SecretVault, 'use'>, text: string, host?: string): Promise<string> {
  const values = new Map<string, string>();
  for (const id of secretHandleIds(text)) {
    values.set(secretHandle(id), await secrets.use(id, systemId, host).catch((error) => unavailable(id, error)));
  }
  return text.replace(secretHandlePattern, (handle) => values.get(handle) ?? handle);
}

function unavailable(id: string, error: unknown): never {
  const isStored = error instanceof OstrelError && error.code !== 'not_found';
  throw new ReconnectNeeded(
    isStored
      ? error.message
      : `${secretHandle(id)} is not in the secrets catalog – save it there first (secrets.save).`,
  );
}
