import { readFields } from '../../common/fields/fields.ts';
import { isPlainObject } from '../../common/json.ts';
import type { AskedMethod } from '../../common/methods/changing-methods.ts';
import type { Contract } from '../../common/methods/method.ts';
import type { Method, ParamsOf, Result } from '../../common/methods/methods.ts';
import { writesAsOwner } from '../../common/rpc.ts';
import { captureWords } from '../security/secrets/capture/capture-words.ts';
import type { RpcContext } from '../server/rpc/rpc-context.ts';
import type { RpcRegistry, RpcVariant } from '../server/rpc/rpc-registry.ts';
import type { RpcRule } from '../server/rpc/rpc-rule.ts';
import { onCompanyViews } from './company-views.ts';

export type Handler<Name extends Method> = (
  params: ParamsOf<Name>,
  context: RpcContext,
) => Result<Name> | Promise<Result<Name>>;

/** Who may call a method, and who answers. A variant's call has passed no schema: it checks its caller and keys. */
interface Served<Name extends Method> extends Omit<RpcRule, 'params' | 'named' | 'isLongList'> {
  run: Handler<Name>;
  forColleague?: Handler<Name>;
  forExternal?: Handler<Name>;
}

/** What a member's PC asks of the company's is done there as that member asks for it. */
type ForMembers<Name extends Method> = Name extends AskedMethod
  ? { colleague: 'member' } | { forColleague: Handler<Name> }
  : unknown;

type Table<Names extends Method> = { [Name in Names]: Served<Name> & ForMembers<Name> };

interface Registrar<Names extends Method = Method> {
  (registry: RpcRegistry): void;
  names?: Names;
}

/** Joins a family's contracts to their rules and handlers. A contract without a handler is a type error. */
export function registrar<Names extends Method>(
  family: Record<Names, Contract>,
  table: NoInfer<Table<Names>> | ((registry: RpcRegistry) => NoInfer<Table<Names>>),
): Registrar<Names> {
  return (registry) => {
    const served = typeof table === 'function' ? table(registry) : table;
    for (const name of Object.keys(family) as Names[]) {
      const { fields, schema, isLongList } = family[name];
      const { run, forColleague, forExternal, ...rule } = served[name];
      const words = Object.keys(fields).filter((key) => fields[key]?.shape.isWords);
      const reading =
        (handler: Handler<Names>): RpcVariant =>
        (sent, context) =>
          handler(readFields(fields, sent) as ParamsOf<Names>, context);
      const named = Object.keys(fields).flatMap((key) => {
        const whose = fields[key]?.shape.whose;
        return whose ? [[key, whose] as const] : [];
      });
      const main = onCompanyViews(name, reading(run));
      registry.add(
        name,
        { ...rule, params: schema, named, isLongList },
        words.length > 0 ? takingWords(words, main) : main,
      );
      if (forColleague) registry.addColleague(name, reading(forColleague));
      if (forExternal) registry.addExternal(name, reading(forExternal));
    }
  };
}

/** The one door for what the person writes to agents: `words` names the parameters that hold it (`Field.words`). */
function takingWords(words: readonly string[], run: RpcVariant): RpcVariant {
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
