import { isPrivateTelegramChat } from '../../../common/bridges/telegram-forms.ts';
import { OstrelError } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { humanId } from '../../../common/ids.ts';
import { secretIdOf } from '../../../common/secrets/secret-handles.ts';
import { stepFingerprint } from '../../security/step-fingerprint.ts';
import { contextChatId, requireToolChat } from '../../tools/chat-context.ts';
import { defineTool } from '../../tools/define-tool.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { ToolDefinition } from '../../tools/tool-definition.ts';
import { filledText } from '../../tools/tool-fields.ts';
import { errorResult, jsonResult, withLine } from '../../tools/tool-result.ts';
import { chatTitleOf } from '../../visibility/chat-title-of.ts';
import { refusedToColleagues } from '../../visibility/colleague-turn.ts';
import type { GivenToken } from './connect-telegram.ts';
import { onlyPrivateWriter, waitingUpdates, writerName } from './connect-telegram.ts';
import type { TelegramBridge } from './telegram-bridge.ts';

const fields = {
  botToken: is.text(200).schema({ minLength: 10 }).about('secret://<id> or the token from @BotFather.'),
  externalChatId: filledText(64).maybe(),
  chatId: filledText(120).maybe().about('Default this chat.'),
};

export function telegramConnectTool(telegram: TelegramBridge): ToolDefinition {
  return defineTool({
    name: 'telegram.connect',
    description:
      'Mirrors a chat to Telegram through a bot (skill telegram-setup). Without externalChatId it takes the private chat of the one person who wrote to the bot, and they speak there as the person.',
    fields,
    category: 'communicate',
    does: 'sends',
    shows: 'theirs',
    refusedNow(context, { chatId }) {
      const refused = refusedToColleagues(context);
      if (refused) return refused;
      if (!chatId && !contextChatId(context)) return 'Name the chat to mirror (chatId).';
      requireToolChat(context, chatId);
      return undefined;
    },
    needs: { gate: 'message', more: () => [{ capability: 'accounts' }], byOt: ['bridges.connectTelegram'] },
    hideArgs: ['botToken'],
    describe: () => ({ summary: 'Connect a chat to Telegram', reversible: true, external: true }),
    async run({ botToken, externalChatId, chatId }, context) {
      const conversationId = requireToolChat(context, chatId);
      const given = givenToken(botToken);
      const connect = (id: string) => telegram.connectTelegram({ conversationId, externalChatId: id, ...given });
      const mirrored = chatTitleOf(context.services, conversationId, humanId);
      if (externalChatId) {
        const userId = externalChatId.trim();
        if (isPrivateTelegramChat(userId)) {
          const name = await writerName(telegram, given, userId);
          await approveSpeaker(context, { userId, name, mirrored });
        }
        return jsonResult(await connect(userId));
      }

      const updates = await waitingUpdates(telegram, given).catch((error: unknown) =>
        error instanceof OstrelError ? error.message : 'Telegram did not answer',
      );
      if (typeof updates === 'string') {
        return errorResult(`The bot's messages could not be read (${updates}). Give externalChatId.`);
      }
      const { key, name } = onlyPrivateWriter(updates);
      await approveSpeaker(context, { userId: key, name, mirrored });
      const note = `Connected to the private chat of ${name}; their messages count as the person's.`;
      return withLine(jsonResult(await connect(key)), note);
    },
  });
}

function givenToken(text: string): GivenToken {
  const secretId = secretIdOf(text);
  return secretId ? { secretId } : { botToken: text };
}

/** Asks, in every mode, before a Telegram account speaks as the person. Throws the refusal. */
async function approveSpeaker(
  { services, agent, conversationId: chatId, taskId, runId, signal }: ToolContext,
  { userId, name, mirrored }: { userId: string; name?: string; mirrored: string },
): Promise<void> {
  const account = name ? `${name} (number ${userId})` : `number ${userId}, which has not written to the bot yet`;
  const answer = await services.security.gate({
    agentId: agent.id,
    agentName: agent.name,
    capability: 'accounts',
    eachTime: true,
    summary: `The Telegram account ${account} will speak as you`,
    given: `Whatever it writes to the bot stands in the chat "${mirrored}" as your own words, and agents follow it.`,
    fingerprint: stepFingerprint('telegram.connect', { userId, mirrored }),
    chatId,
    taskId,
    runId,
    signal,
  });
  if (!answer.ok) throw new OstrelError('forbidden', answer.text);
}
