import { rejectParam } from '../../../common/fields/params.ts';
import { noteOpenedWay } from '../../devices/company/opened-ways.ts';
import type { Handler } from '../registrar.ts';

export const connectTelegram: Handler<'bridges.connectTelegram'> = async (params, context) => {
  const { botToken, secretId } = params;
  if ((botToken === undefined) === (secretId === undefined))
    rejectParam('botToken', 'either a bot token or a secretId');
  const { externalChatId, conversationId } = params;
  const bridge = await context.extras.bridges.connectTelegram({ conversationId, externalChatId, botToken, secretId });
  noteOpenedWay(context.services, bridge.id, bridge.conversationId);
  return bridge;
};
