import { readId } from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { is, nullable, takes } from '../schema.ts';
import { changeMembersAsPerson, readMemberChanges } from './colleagues/change-members.ts';

const membersParams = takes(
  'Adds and removes members of a chat or names its lead, and gives its members.',
  { id: is.id, add: nullable(is.list(is.text(), 50)), remove: nullable(is.list(is.text(), 50)), lead: nullable(is.id) },
  ['id'],
);

export function addChatMembers(registry: RpcRegistry): void {
  registry.add('chats.members', { agent: 'open', person: 'member', params: membersParams }, (params, context) => {
    const { person } = chatCallerOf(context);
    if (person) return changeMembersAsPerson(context.services, person, params);
    return context.services.chats.setMembers(readId(params), readMemberChanges(params), humanId);
  });
}
