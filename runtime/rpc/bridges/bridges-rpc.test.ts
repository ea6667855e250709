import { expect, test } from 'vitest';
import type { CallerScope } from '../../../common/rpc.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { telegramCompany } from '../../connectors/telegram/telegram.test-support.ts';
import type { RpcExtras } from '../../server/rpc/rpc-extras.ts';

test('bridges are connected and linked by their methods, and nothing wrong reaches Telegram', async () => {
  const { services, telegram, bridges, chatId, mara } = await telegramCompany();
  const extras = { bridges } as RpcExtras;
  const call = <Name extends string>(method: Name, params: object, scope: CallerScope = callers.window) =>
    callMethod(services, method, params, scope, { extras });
  const given = { conversationId: chatId, externalChatId: '-1001234567890', botToken: ` ${telegram.token} ` };
  const wrong: [object, string][] = [
    [{ botToken: `${telegram.token}\n` }, 'a single line'],
    [{ botToken: '1:short' }, 'a Telegram bot token'],
    [{ botToken: `${telegram.token}/../x` }, 'a Telegram bot token'],
    [{ secretId: 'sec_x' }, 'either a bot token or a secretId'],
    [{ botToken: null }, 'either a bot token or a secretId'],
    [{ externalChatId: '@abc' }, 'a Telegram chat id or @channel name'],
    [{ externalChatId: '1'.repeat(23) }, 'a Telegram chat id or @channel name'],
    [{ conversationId: 'gone' }, 'Chat not found.'],
  ];
  for (const [change, text] of wrong) {
    await expect(call('bridges.connectTelegram', { ...given, ...change })).rejects.toThrow(text);
  }
  expect(telegram.calls).toEqual([]);

  const { id, ...bridge } = await call('bridges.connectTelegram', given);
  expect(bridge).toEqual({
    kind: 'telegram',
    conversationId: chatId,
    externalChatId: given.externalChatId,
    status: expect.stringMatching(/^connect(ing|ed)$/),
    createdAt: expect.any(Number),
    updatedAt: expect.any(Number),
  });
  expect(await call('bridges.list', { conversationId: 'other' })).toEqual([]);
  const codes = [await call('bridges.linkOwner', { id }), await call('bridges.linkOwner', { id })];
  expect(codes.map(({ code }) => bridges.codes.take(`/link ${code}`, [id]))).toEqual([undefined, id]);
  services.settings.update({ security: { mode: 'secure' } });
  await expect(call('bridges.linkOwner', { id }, callers.agent(mara))).rejects.toThrow('bridges.linkOwner');
  await expect(call('bridges.list', {}, callers.lanPhone)).rejects.toThrow('Open the HTTPS address');
  await call('bridges.disconnect', { id });
  await expect(call('bridges.unlinkOwner', { id })).rejects.toThrow('Bridge not found.');
});
