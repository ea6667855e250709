import { OstrelError } from '../../../../common/errors.ts';
import { type Fields, readFields } from '../../../../common/fields/fields.ts';
import { asText, isPlainObject } from '../../../../common/json.ts';
import { blockMethods } from '../../../../common/methods/blocks.ts';
import type { AskedMethod } from '../../../../common/methods/changing-methods.ts';
import { chatNotesMethods } from '../../../../common/methods/chat-notes.ts';
import { chatMethods } from '../../../../common/methods/chats.ts';
import { messageMethods } from '../../../../common/methods/messages.ts';
import type { ParamsOf } from '../../../../common/methods/methods.ts';
import { taskMethods } from '../../../../common/methods/tasks.ts';
import type { ColleagueScope } from '../../../../common/rpc.ts';
import type { RpcContext } from '../../../server/rpc/rpc-context.ts';
import type { Services } from '../../../services.ts';
import { chatOfCompany } from '../../../sync/members/company-room.ts';
import { runAsCaller } from '../../../visibility/caller.ts';
import { refuseManyChanges } from '../../../visibility/counted-calls.ts';
import { sendAppEvent } from '../../blocks/app-event.ts';
import {
  finishColleagueTask,
  giveColleagueTask,
  undoColleagueTask,
  updateColleagueTask,
} from '../../colleague-tasks/write-tasks.ts';
import type { Handler } from '../../registrar.ts';
import { addColleagueLine } from '../../tasks/add-line.ts';
import { deleteMessage } from '../messages/register-messages-rpc.ts';
import { changeMembers, getNotes, openThread, saveNotes } from '../register-chats-rpc.ts';

const contracts = { ...chatMethods, ...messageMethods, ...chatNotesMethods, ...blockMethods, ...taskMethods };

/** Each as on a colleague's phone. Whose PCs may ask it stands in `peerRights`. */
const asked: { [Name in AskedMethod]: Handler<Name> } = {
  'chats.members': changeMembers,
  'chats.thread': openThread,
  'messages.delete': deleteMessage,
  'notes.get': getNotes,
  'notes.save': saveNotes,
  'blocks.event': sendAppEvent,
  'tasks.addLine': addColleagueLine,
  'tasks.update': updateColleagueTask,
  'tasks.give': giveColleagueTask,
  'tasks.undo': undoColleagueTask,
  'tasks.finish': finishColleagueTask,
};

/** What members ask of the company from their own PCs. */
export function registerMembersPeer(services: Services): void {
  for (const name of Object.keys(asked) as AskedMethod[])
    services.devices.register(name, (sent, caller, signal) => answer(services, name, sent, { caller, signal }));
}

async function answer<Name extends AskedMethod>(
  services: Services,
  name: Name,
  sent: unknown,
  { caller, signal }: { caller: string; signal: AbortSignal },
): Promise<unknown> {
  const scope = scopeOf(services, caller);
  const given = isPlainObject(sent) ? sent : {};
  const chats = Object.fromEntries(
    ['id', 'conversationId'].flatMap((key) => (given[key] ? [[key, chatOfCompany(asText(given[key]))]] : [])),
  );
  const { from } = given;
  const origin = isPlainObject(from) && from.chat ? { from: { ...from, chat: chatOfCompany(asText(from.chat)) } } : {};
  const fields: Fields = contracts[name].fields;
  const params = readFields(fields, { ...given, ...chats, ...origin }) as ParamsOf<Name>;
  // A colleague's variants look at no more of it.
  const context = { services, scope, signal, secure: true } as RpcContext;
  refuseManyChanges(services, scope, name);
  const result = await runAsCaller(scope, async () => asked[name](params, context));
  const isOfChat = isPlainObject(result) && 'conversationId' in result && given.conversationId !== undefined;
  return isOfChat ? { ...result, conversationId: given.conversationId } : result;
}

function scopeOf({ pcs, people }: Services, deviceId: string): ColleagueScope {
  const pc = pcs.store.get(deviceId);
  const colleague = people.repo.get((pc && pcs.memberAt(pc)) ?? '');
  if (colleague && colleague.status !== 'revoked')
    return { kind: 'person', personId: colleague.id, deviceId, role: colleague.role, secure: true };
  throw new OstrelError('forbidden', 'Only members of the company change its records from their PCs.');
}
