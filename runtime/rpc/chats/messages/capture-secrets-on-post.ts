import { sentOf, withSent } from '../../../../common/fields/fields.ts';
import { asObject } from '../../../../common/json.ts';
import type { ParamsOf } from '../../../../common/methods/methods.ts';
import { writesAsOwner } from '../../../../common/rpc.ts';
import { captureWords } from '../../../security/secrets/capture/capture-words.ts';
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
    const { body, marks } = sentOf(params);
    if (typeof body !== 'string') return handler(params, context);
    // Dictation marks point into the old text, and what was pasted is looked for in the new one.
    const { pasted } = asObject(marks);
    const post = (masked: string) =>
      handler(masked === body ? params : withSent(params, { body: masked, marks: pasted && { pasted } }), context);
    const chatId = writesAsOwner(scope) ? chatOf(params, services) : undefined;
    const byPerson = chatId !== undefined && services.chats.get(chatId) !== undefined;
    const taken = captureWords(services, body, { byPerson, chatId });
    return taken instanceof Promise ? taken.then(post) : post(taken);
  };
}
