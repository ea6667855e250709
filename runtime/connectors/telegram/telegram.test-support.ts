import { expect, onTestFinished } from 'vitest';
import { FakeTelegram } from '../../../fakes/fake-telegram.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { TelegramBridge } from './telegram-bridge.ts';
import { telegramConnectTool } from './telegram-connect-tool.ts';

export const dana = { id: 7001, first_name: 'Dana' };
export const kim = { id: 7002, first_name: 'Kim' };

export async function fakeTelegram(): Promise<{ telegram: FakeTelegram; url: string }> {
  const telegram = new FakeTelegram();
  onTestFinished(() => telegram.close());
  return { telegram, url: await telegram.listen() };
}

/** A company whose chat "Launch" with Mara can be bridged over a Telegram of its own. */
export async function telegramCompany() {
  const { telegram, url } = await fakeTelegram();
  const company = await testCompany({}, { TAMSEL_TELEGRAM_API: url });
  const { services, mara } = company;
  const bridges = new TelegramBridge(services);
  services.tools.register(telegramConnectTool(bridges));
  bridges.start();
  onTestFinished(() => bridges.stop());
  const chatId = company.chat([mara]);
  return {
    ...company,
    telegram,
    bridges,
    chatId,
    /** Resolves once the bot is read. What was written to it before is skipped. */
    async connect(externalChatId: number | string, conversationId = chatId) {
      const given = { conversationId, externalChatId: String(externalChatId), botToken: telegram.token };
      const bridge = await bridges.connectTelegram(given);
      await expect.poll(() => bridges.require(bridge.id).status).toBe('connected');
      return bridge;
    },
    /** Who wrote each line, and what. */
    lines: (conversationId = chatId) =>
      services.chats
        .messages(conversationId)
        .filter(({ kind }) => kind === 'text')
        .map(({ authorId, body }) => `${authorId}: ${body}`),
  };
}
