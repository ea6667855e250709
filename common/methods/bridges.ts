import { botTokenPattern, telegramChatIdPattern } from '../bridges/telegram-forms.ts';
import { is } from '../fields/is.ts';
import { readString, rejectParam } from '../fields/params.ts';
import type { BridgeLinkCode, BridgeView } from '../records/bridge.ts';
import { method } from './method.ts';

/** One line that, trimmed, has the form. */
function formed(max: number, form: RegExp, expected: string) {
  return is.field({ type: 'string' }, (params, key) => {
    const text = readString(params, key, { max }).trim();
    return form.test(text) ? text : rejectParam(key, expected);
  });
}

export const bridgeMethods = {
  'bridges.list': method<BridgeView[]>().takesOnly("Lists the chats' links to outside messengers, or one chat's.", {
    conversationId: is.id.maybe(),
  }),
  'bridges.connectTelegram': method<BridgeView>().takesOnly(
    'Mirrors a chat into a Telegram chat through a bot, whose token is given or named by its secret.',
    {
      botToken: formed(200, botTokenPattern, 'a Telegram bot token').maybe(),
      secretId: is.id.maybe(),
      externalChatId: formed(64, telegramChatIdPattern, 'a Telegram chat id or @channel name'),
      conversationId: is.id,
    },
  ),
  'bridges.disconnect': method().takesOnly('Ends a link to an outside messenger.', { id: is.id }),
  'bridges.linkOwner': method<BridgeLinkCode>().takesOnly(
    'Gives a code for ten minutes. Who sends it in the linked chat speaks as the person from then on.',
    { id: is.id },
  ),
  'bridges.unlinkOwner': method<BridgeView>().takesOnly(
    "Lets the person's linked account count as an outside contact again, and withdraws an unused code.",
    { id: is.id },
  ),
};
