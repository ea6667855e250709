import { readId } from '../../../common/fields/params.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { is, takes } from '../schema.ts';

const takesChat = (description: string) => takes(description, { id: is.id }, ['id']);

export function addChatEndMethods(registry: RpcRegistry): void {
  const archiveParams = takesChat('Archives a chat.');
  registry.add('chats.archive', { agent: 'open', params: archiveParams }, (params, { services }) => {
    services.chats.archive(readId(params));
    return { ok: true };
  });

  const unarchiveParams = takesChat('Brings an archived chat back.');
  registry.add('chats.unarchive', { agent: 'open', params: unarchiveParams }, (params, { services }) => {
    services.chats.unarchive(readId(params));
    return { ok: true };
  });

  const deleteParams = takesChat('Deletes a chat with all its lines; its tasks stay.');
  registry.add('chats.delete', { agent: 'open', secure: true, params: deleteParams }, (params, { services }) => {
    services.chats.remove(readId(params));
    return { ok: true };
  });
}
