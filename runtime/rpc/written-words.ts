import { isPlainObject } from '../../common/json.ts';
import { writesAsOwner } from '../../common/rpc.ts';
import { captureWords } from '../security/secrets/capture/capture-words.ts';
import type { RpcContext } from '../server/rpc/rpc-context.ts';
import type { RpcVariant } from '../server/rpc/rpc-registry.ts';

/** The one door for what the person writes to agents: `words` names the parameters that hold it. */
export function takingWords(words: readonly string[], run: RpcVariant): RpcVariant {
  return (sent, context) => {
    // A handle would confirm a password that a colleague only guessed.
    if (!isPlainObject(sent) || context.scope.kind === 'person') return run(sent, context);
    const written = Object.fromEntries(words.filter((name) => name in sent).map((name) => [name, sent[name]]));
    const taken = captureWords(context.services, written, {
      byPerson: writesAsOwner(context.scope),
      ...chatOf(sent, context),
    });
    return taken instanceof Promise
      ? taken.then((handles) => run({ ...sent, ...handles }, context))
      : run({ ...sent, ...taken }, context);
  };
}

function chatOf({ conversationId }: { conversationId?: unknown }, { services }: RpcContext): { chatId?: string } {
  return typeof conversationId === 'string' && services.chats.get(conversationId) ? { chatId: conversationId } : {};
}
