import { OstrelError } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import { setChatParent } from '../../org/chats/sub-chats.ts';
import type { Handler } from '../registrar.ts';

export const updateChat: Handler<'chats.update'> = (params, { services, scope }) => {
  const { id, title, pinned, settings: patch = {} } = params;

  if (scope.kind === 'device' && 'hiddenFromList' in patch) {
    const details = { param: 'settings.hiddenFromList' };
    throw new OstrelError('forbidden', 'Hiding a chat is only possible on the PC.', { details });
  }
  const { parentId, ...settings } = patch;
  if ('parentId' in patch) setChatParent(services, id, parentId ?? null, humanId);
  return services.chats.update(id, { title, pinned, settings }, humanId);
};
