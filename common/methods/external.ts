import { is } from '../fields/is.ts';
import { maxOutsideName } from '../written-limits.ts';
import { method } from './method.ts';

export const externalMethods = {
  'chats.connectExternal': method<{ memberId: string; token: string }>().takesOnly(
    'Lets an outside agent into one chat, and gives its member id and, this once, its token.',
    {
      conversationId: is.id.unlisted(),
      name: is.text(maxOutsideName).bounded().unlisted(),
      trusted: is.boolean.maybe(),
      sendOnly: is.boolean.maybe(),
    },
  ),
};
