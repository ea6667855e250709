import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { testTurns } from '../../../tests/support/test-turns.ts';
import { ConnectorsService } from '../../connectors/connectors-service.ts';
import { PlayedApps, server } from '../../connectors/played-apps.test-support.ts';
import { AppsKv } from '../../connectors/sign-in/apps-kv.ts';
import { dana, fakeTelegram } from '../../connectors/telegram/telegram.test-support.ts';
import { TelegramBridge } from '../../connectors/telegram/telegram-bridge.ts';
import { anAccount } from '../../models/accounts/account.test-support.ts';

/** A turn, an app in the middle of a call, and a chat bridge, which all work with the same key. */
async function keyInUse() {
  const { telegram, url } = await fakeTelegram();
  const company = await testTurns({ env: { TAMSEL_TELEGRAM_API: url } });
  const { services, chat, say, next, ben, mara } = company;
  const { accounts, secrets, paths, kv, clock } = services;
  const key = await secrets.save({ id: 'key', label: 'Key', kind: 'token', value: telegram.token });
  await secrets.save({ id: 'other', label: 'Other', kind: 'token', value: 'another key' });
  for (const { id } of accounts.list()) accounts.update(id, { enabled: false });
  services.settings.update({ routing: { allowPaidFallback: true } });
  const own = { provider: 'compatible', baseUrl: 'https://models.example/v1' } as const;
  accounts.save(anAccount({ ...own, id: 'first', auth: 'api_key', secretId: key.id, priority: 0 }));
  accounts.save(anAccount({ ...own, id: 'second', auth: 'api_key', secretId: 'other', priority: 1 }));
  await services.catalog.refresh({ force: true });

  const played = new PlayedApps();
  mkdirSync(join(paths.data, 'connectors'), { recursive: true });
  const entry = { ...server, headers: { Authorization: 'secret://key' } };
  writeFileSync(join(paths.data, 'connectors', 'mcp.json'), JSON.stringify({ mcpServers: { Tasks: entry } }));
  await services.apps.stop();
  services.apps = new ConnectorsService({
    services,
    kv: new AppsKv(kv, clock),
    signIn: played.signIn,
    connect: (target, lifetime) => played.connect(target, lifetime),
    lookup: (address) => played.lookup(address),
    wake: { notice: () => {}, close: () => {} },
  });
  services.apps.start();
  const bridges = new TelegramBridge(services);
  bridges.start();
  onTestFinished(async () => {
    await bridges.stop();
    await services.apps.stop();
  });
  const { id: bridgeId } = await bridges.connectTelegram({
    conversationId: chat([mara]),
    externalChatId: String(dana.id),
    secretId: key.id,
  });
  await expect.poll(() => [bridges.require(bridgeId).status, played.opened.length]).toEqual(['connected', 1]);

  say(chat([ben]), 'Hello');
  const turn = await next();
  expect(turn.account.id).toBe('first');
  return { ...company, telegram, played, turn, bridge: () => bridges.require(bridgeId) };
}

test('a deleted key is used no more by whatever works with it', async () => {
  const { services, next, turn, played, bridge } = await keyInUse();
  services.secrets.remove('key');
  expect([turn.signal.aborted, played.closed.length, bridge().status]).toEqual([true, 1, 'error']);
  expect((await next()).account.id).toBe('second');
});

test('whatever works with a key goes on with its new value', async () => {
  const { services, next, telegram, turn, played, bridge } = await keyInUse();
  telegram.token = telegram.token.replace('fake', 'next');
  await services.secrets.save({ id: 'key', label: 'The same key', kind: 'token' });
  expect(turn.signal.aborted).toBe(false);
  await services.secrets.save({ id: 'key', label: 'Key', kind: 'token', value: telegram.token });
  expect([turn.signal.aborted, (await next()).account.id]).toEqual([true, 'first']);
  await expect.poll(() => played.opened.length).toBeGreaterThan(1);
  telegram.writes(dana, 'Read with the new one');
  await expect.poll(() => bridge().cursor).toBeDefined();
  expect(bridge().status).toBe('connected');
});

test('a removed account takes its key along only when nothing else works with it', async () => {
  const { services, played, bridge } = await keyInUse();
  for (const id of ['first', 'second']) await services.accounts.remove(id);
  expect(services.secrets.list().map(({ id }) => id)).toEqual(['key']);
  expect([played.closed.length, bridge().status]).toEqual([0, 'connected']);
});
