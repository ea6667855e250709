import { OstrelError } from '../../../common/errors.ts';
import { removeInSteps } from '../../org/chats/remove-in-steps.ts';
import { setChatParent } from '../../org/chats/sub-chats.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { personOfCall } from '../callers/who-calls.ts';
import type { Handler } from '../registrar.ts';
import { changeMembersAsColleague } from './colleagues/change-members.ts';

export const updateChat: Handler<'chats.update'> = (params, context) => {
  const { services, scope } = context;
  const { id, title, pinned, settings: patch = {} } = params;

  if (scope.kind === 'device' && 'hiddenFromList' in patch) {
    const details = { param: 'settings.hiddenFromList' };
    throw new OstrelError('forbidden', 'Hiding a chat is only possible on the PC.', { details });
  }
  const { parentId, ...settings } = patch;
  if ('parentId' in patch) setChatParent(services, id, parentId ?? null, personOfCall(context));
  return services.chats.update(id, { title, pinned, settings }, personOfCall(context));
};

export const archiveChat: Handler<'chats.archive'> = ({ id }, { services }) => {
  services.chats.archive(id);
  return { ok: true };
};

export const unarchiveChat: Handler<'chats.unarchive'> = ({ id }, { services }) => {
  services.chats.unarchive(id);
  return { ok: true };
};

export const deleteChat: Handler<'chats.delete'> = async ({ id }, { services }) => {
  await removeInSteps(services, services.chats.require(id));
  return { ok: true };
};

export const changeMembers: Handler<'chats.members'> = (params, context) => {
  const { colleague } = chatCallerOf(context);
  if (colleague) return changeMembersAsColleague(context.services, colleague, params);
  const { id, add, remove, lead } = params;
  return context.services.chats.setMembers(id, { add, remove, lead: lead ?? undefined }, personOfCall(context));
};
