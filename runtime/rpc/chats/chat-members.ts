import { humanId } from '../../../common/ids.ts';
import { refuseNotBuilt } from '../../not-built.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { readId, readOptionalId, readOptionalIdList, readOptionalMemberIds } from '../params.ts';
import { is, orNull, takes } from '../schema.ts';

const membersParams = takes(
  'Adds and removes members of a chat or names its lead, and gives its members.',
  { id: is.id, add: orNull(is.list(is.text(), 50)), remove: orNull(is.list(is.text(), 50)), lead: orNull(is.id) },
  ['id'],
);

export function addChatMembers(registry: RpcRegistry): void {
  registry.add('chats.members', { agent: 'open', person: 'member', params: membersParams }, (params, context) => {
    if (chatCallerOf(context).person) refuseNotBuilt("a colleague's member changes");
    const id = readId(params);
    const changes = {
      add: readOptionalIdList(params, 'add', 50),
      remove: readOptionalMemberIds(params, 'remove', 50),
      lead: readOptionalId(params, 'lead'),
    };
    return context.services.chats.setMembers(id, changes, humanId);
  });
}
