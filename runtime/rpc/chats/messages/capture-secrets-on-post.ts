import { sentOf, withSent } from '../../../../common/fields/fields.ts';
import type { ParamsOf } from '../../../../common/methods/methods.ts';
import { findSecrets } from '../../../../common/redaction/find-secrets.ts';
import { storeFoundSecrets } from '../../../security/secrets/capture/store-found-secrets.ts';
import type { Services } from '../../../services.ts';
import type { Handler } from '../../registrar.ts';

/**
 * Puts the keys that the person types into the vault before the handler sees the line, so that it is stored with
 * their handles from the start. `chatOf` gives the line's chat, or nothing when the line is not the person's.
 */
export function captureSecretsOnPost<Name extends 'messages.send' | 'messages.edit'>(
  chatOf: (params: ParamsOf<Name>, services: Services) => string | undefined,
  handler: Handler<Name>,
): Handler<Name> {
  return (params, context) => {
    const { scope, services } = context;
    const { body } = sentOf(params);
    const byPerson = scope.kind === 'device' || (scope.kind === 'owner' && !scope.agentId);
    if (!byPerson || typeof body !== 'string') return handler(params, context);
    const found = findSecrets(body);
    const chatId = found.length > 0 ? chatOf(params, services) : undefined;
    if (chatId === undefined || !services.chats.get(chatId)) return handler(params, context);
    // Dictation marks point into the old text.
    const stored = services.secrets.captures.run(() => storeFoundSecrets(services, body, found, chatId));
    return stored.then(({ text }) => handler(withSent(params, { body: text, marks: undefined }), context));
  };
}
