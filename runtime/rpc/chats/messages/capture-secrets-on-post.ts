import { sentOf, withSent } from '../../../../common/fields/fields.ts';
import type { ParamsOf } from '../../../../common/methods/methods.ts';
import { findSecrets } from '../../../../common/redaction/find-secrets.ts';
import type { CallerScope } from '../../../../common/rpc.ts';
import { storeFoundSecrets } from '../../../security/secrets/capture/store-found-secrets.ts';
import type { Services } from '../../../services.ts';
import type { Handler } from '../../registrar.ts';

/**
 * Puts the keys that the person types into the vault before the handler sees the line, so that it is stored with
 * their handles from the start; a value that the vault holds already becomes its handle whoever writes it.
 * `chatOf` gives the line's chat, or nothing when the line is not the person's.
 */
export function captureSecretsOnPost<Name extends 'messages.send' | 'messages.edit'>(
  chatOf: (params: ParamsOf<Name>, services: Services) => string | undefined,
  handler: Handler<Name>,
): Handler<Name> {
  return (params, context) => {
    const { scope, services } = context;
    const { body } = sentOf(params);
    if (typeof body !== 'string') return handler(params, context);
    function post(text: string) {
      const masked = services.secrets.redact(text);
      // Dictation marks point into the old text.
      return handler(masked === body ? params : withSent(params, { body: masked, marks: undefined }), context);
    }
    const found = writesAsPerson(scope) ? findSecrets(body) : [];
    const chatId = found.length > 0 ? chatOf(params, services) : undefined;
    if (chatId === undefined || !services.chats.get(chatId)) return post(body);
    const stored = services.secrets.captures.run(() => storeFoundSecrets(services, body, found, chatId));
    return stored.then(({ text }) => post(text));
  };
}

/** Only the person's keys are captured: an agent must not fill the vault by posting. */
function writesAsPerson(scope: CallerScope): boolean {
  return scope.kind === 'device' || (scope.kind === 'owner' && !scope.agentId);
}
