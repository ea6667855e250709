import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { registerPersonChatRpc } from '../chats/colleagues/register-person-chat-rpc.ts';
import { registerPersonTasksRpc } from '../person-tasks/register-person-tasks-rpc.ts';
import { addEndAccessMethods } from './end-access.ts';
import { addListPeople } from './list-people.ts';
import { addPersonAudit } from './person-audit.ts';
import { addPersonChats } from './person-chats.ts';
import { addSavePerson } from './save-person.ts';

export function registerPeopleRpc(registry: RpcRegistry): void {
  addListPeople(registry);
  addSavePerson(registry);
  addEndAccessMethods(registry);
  addPersonAudit(registry);
  addPersonChats(registry);
  registerPersonChatRpc(registry);
  registerPersonTasksRpc(registry);
}
