import { rejectParam } from '../../../common/fields/params.ts';
import type { Handler } from '../registrar.ts';

export const connectTelegram: Handler<'bridges.connectTelegram'> = (params, { extras }) => {
  const { botToken, secretId } = params;
  if ((botToken === undefined) === (secretId === undefined))
    rejectParam('botToken', 'either a bot token or a secretId');
  const { externalChatId, conversationId } = params;
  return extras.bridges.connectTelegram({ conversationId, externalChatId, botToken, secretId });
};
