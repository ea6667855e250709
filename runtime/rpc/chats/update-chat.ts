import { OstrelError } from '../../../common/errors.ts';
import { type Params, readId, readOptionalBoolean, readOptionalString } from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import type { Conversation } from '../../../common/records/conversation.ts';
import { setChatParent } from '../../org/chats/sub-chats.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { is, nullable, takesOnly } from '../schema.ts';
import { chatSettingsPatch } from './chat-settings-patch.ts';

const updateParams = takesOnly(
  'Renames or pins a chat, or changes its settings; a setting given as null is removed.',
  { id: is.id, title: nullable(is.text(120)), pinned: nullable(is.boolean), settings: nullable(is.object()) },
  ['id'],
);

export function addUpdateChat(registry: RpcRegistry): void {
  registry.add('chats.update', { agent: 'open', params: updateParams }, updateChat);
}

function updateChat(params: Params, { services, scope }: RpcContext): Conversation {
  const id = readId(params);
  const title = readOptionalString(params, 'title', { max: 120 });
  const pinned = readOptionalBoolean(params, 'pinned');
  const patch = chatSettingsPatch(params);
  if (scope.kind === 'device' && 'hiddenFromList' in patch) {
    const details = { param: 'settings.hiddenFromList' };
    throw new OstrelError('forbidden', 'Hiding a chat is only possible on the PC.', { details });
  }
  const { parentId, ...settings } = patch;
  if ('parentId' in patch) setChatParent(services, id, parentId ?? null, humanId);
  return services.chats.update(id, { title, pinned, settings }, humanId);
}
