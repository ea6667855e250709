import { readId, readOptionalBoolean, readOptionalString } from '../../../common/fields/params.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { is, nullable, takes } from '../schema.ts';
import { listPersonChats } from './colleagues/list-person-chats.ts';

const listParams = takes('Lists the chats with their members, last lines and unread counts.', {
  includeHidden: nullable(is.boolean),
  search: nullable(is.text(200)),
});

const getParams = takes('Gives one chat with its members, last line and unread count.', { id: is.id }, ['id']);

export function addChatReadMethods(registry: RpcRegistry): void {
  registry.add('chats.list', { agent: 'open', person: 'member', params: listParams }, (params, context) => {
    const { person } = chatCallerOf(context);
    if (person) return listPersonChats(context.services, person);
    return context.services.chats.list({
      includeHidden: readOptionalBoolean(params, 'includeHidden'),
      search: readOptionalString(params, 'search', { max: 200, allowEmpty: true }),
    });
  });

  registry.add(
    'chats.get',
    { agent: 'open', person: 'member', external: true, params: getParams },
    (params, context) => {
      const caller = chatCallerOf(context);
      return caller.summary(context.services.chats.summary(caller.reads(readId(params)).chat.id));
    },
  );
}
