import { OstrelError } from '../../common/errors.ts';
import type { JsonObject } from '../../common/json.ts';
import { findSecrets } from '../../common/redaction/find-secrets.ts';
import { ifBuilt } from '../not-built.ts';
import type { RpcHandler } from '../server/rpc/rpc-registry.ts';
import type { Services } from '../services.ts';
import { storeFoundSecrets } from './secrets/capture/store-found-secrets.ts';

/**
 * Puts the keys that the person types into the vault before the handler sees the line, so that it is stored with
 * their handles from the start. `chatOf` gives the line's chat, or nothing when the line is not the person's.
 */
export function captureSecretsOnPost(
  chatOf: (params: JsonObject, services: Services) => string | undefined,
  handler: RpcHandler,
): RpcHandler {
  return (params, context) => {
    const { scope, services } = context;
    const { body } = params;
    const byPerson = scope.kind === 'device' || (scope.kind === 'owner' && !scope.agentId);
    if (!byPerson || typeof body !== 'string') return handler(params, context);
    const found = findSecrets(body);
    const chatId = found.length > 0 ? chatOf(params, services) : undefined;
    if (chatId === undefined || !services.chats.get(chatId)) return handler(params, context);
    // Dictation marks point into the old text.
    const stored = services.secrets.captures.run(() => storeFoundSecrets(services, body, found, chatId));
    return stored.then(({ text }) => handler({ ...params, body: text, marks: undefined }, context));
  };
}

export function refuseKeysWithoutVault({ secrets }: Services, text: string): void {
  if (ifBuilt(secrets) || findSecrets(text).length === 0) return;
  const message =
    'It seems to hold a key or password, and Tamsel cannot keep those safe yet. Take it out and send again.';
  throw new OstrelError('unavailable', message, { details: { notBuilt: 'secrets' } });
}
