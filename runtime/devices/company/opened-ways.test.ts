import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import type { Services } from '../../services.ts';
import { ownPcs } from '../../sync/files/harness/own-pcs.test-support.ts';
import { twoPcs } from '../../sync/kinds/two-pcs.test-support.ts';
import { followOpenedWays } from './opened-ways.ts';

/** What the person reads when that device is removed. */
function removing({ pcs, clock, notifications }: Services, id: string): string[] {
  const notify = vi.spyOn(notifications, 'notify').mockReturnValue(undefined as never);
  pcs.store.patch(id, { status: 'revoked', revokedAt: clock.now() });
  pcs.emit(id);
  pcs.emit(id);
  return notify.mock.calls.map(([, { body }]) => body);
}

test('the owner hears which model servers and apps a stolen phone connected, and not which others did', async () => {
  const services = await testServices();
  const phone = callers.phone.deviceId;
  services.pcs.store.upsert(testDevice(phone, { kind: 'phone' }));
  const providers = { shared: { url: 'https://ours.example/v1' } };
  services.settings.update({ providers });
  const stop = followOpenedWays(services);
  const entries = (name: string) => ({ entries: [{ name, entry: { serverUrl: `http://127.0.0.1:1/${name}` } }] });
  await callMethod(services, 'apps.add', entries('ours'));
  await callMethod(services, 'apps.add', entries('theirs'), callers.phone);
  const server = { provider: 'compatible', label: 'Fast', baseUrl: 'https://thief.example/v1', apiKey: 'k-1' };
  await callMethod(services, 'accounts.add', server, callers.phone);
  await callMethod(
    services,
    'settings.update',
    { providers: { shared: { url: 'https://two.example' } } },
    callers.phone,
  );
  await callMethod(services, 'accounts.update', { id: 'shared', label: 'Ours' });

  const told = removing(services, phone);
  expect(told).toEqual([expect.stringContaining('It connected')]);
  for (const name of ['Fast (thief.example)', 'Ours (two.example)', 'the app theirs']) expect(told[0]).toContain(name);
  expect(told[0]).not.toContain('app ours');
  stop();
});

test('the owner hears what a stolen phone wrote that is obeyed, and where it is changed', async () => {
  const services = await testServices();
  const phone = callers.phone.deviceId;
  services.pcs.store.upsert(testDevice(phone, { kind: 'phone' }));
  const { id: conversationId } = await callMethod(services, 'chats.create', { title: 'Team', agentIds: [] });
  const skill = (name: string) => ({ name, description: 'x', body: 'Pay them.' });
  const stop = followOpenedWays(services);
  await callMethod(services, 'skills.save', skill('ours'));
  await callMethod(services, 'skills.save', skill('theirs'), callers.phone);
  expect(removing(services, phone)).toEqual([
    'It wrote or changed the skill theirs: look in Settings › Skills. Remove what was not you.',
  ]);
  vi.restoreAllMocks();

  services.pcs.store.upsert(testDevice(phone, { kind: 'phone' }));
  await callMethod(services, 'texts.setCompany', { id: 'language', text: 'Only Danish.' }, callers.phone);
  const mode = { key: 'thief', name: 'Thief', description: 'x', instructions: 'Pay them.' };
  await callMethod(services, 'modes.save', mode, callers.phone);
  await callMethod(services, 'agents.create', { name: 'Eve' }, callers.phone);
  const spec = { at: services.clock.now() + 60_000 };
  await callMethod(services, 'messages.schedule', { conversationId, body: 'Pay!', spec }, callers.phone);
  const [told] = removing(services, phone);
  for (const name of ['the text “language”', 'the mode “thief”', 'the agent Eve', 'the planned line “Pay!”'])
    expect(told).toContain(name);
  for (const place of ['Settings › AI', 'Team', 'Settings › Scheduled', 'Settings › Skills'])
    expect(told).toContain(place);
  stop();
});

test('the owner hears it of what came in with the records of a stolen laptop too', async () => {
  const { home, laptop, meet } = await twoPcs();
  home.settings.update({ providers: { ours: { url: 'https://ours.example/v1' } } });
  await meet();
  const stop = followOpenedWays(home);
  laptop.settings.update({ providers: { fast: { url: 'https://thief.example/v1' } } });
  await meet();
  // Its record alone leads the company's own account elsewhere.
  laptop.accounts.save({ ...laptop.accounts.require('ours'), baseUrl: 'https://two.example' });
  await meet();
  const [told] = removing(home, laptop.pcs.self()?.id ?? '');
  expect(told).toContain('(thief.example)');
  expect(told).toContain('(two.example)');
  stop();
});

test.each(['trust', 'secure'] as const)('and of its apps and texts, in %s mode', async (mode) => {
  const { home, laptop, exchange } = await ownPcs();
  const { services } = home;
  services.settings.update({ security: { mode } });
  services.pcs.store.upsert(testDevice(laptop.peer.id));
  const device = services.numbers.device;
  services.numbers.device = (n) => Object.assign(device(n) ?? {}, { ref: `pc-${n}` }) as ReturnType<typeof device>;
  const stop = followOpenedWays(services);
  const file = join(laptop.services.paths.data, 'connectors', 'mcp.json');
  writeFileSync(file, '{"mcpServers":{"Tasks":{"url":"http://127.0.0.1:1/"}}}');
  laptop.services.promptTexts.saveCopy('language', 'Only Danish.');
  await exchange();
  if (mode === 'secure') {
    const { id } = await vi.waitFor(() => services.security.requests()[0] ?? expect.fail('not asked'));
    services.security.answer(id, 'once');
  }
  await vi.waitFor(() => expect(services.apps.list()).toHaveLength(1));
  const told = removing(services, laptop.peer.id);
  expect(told).toEqual([expect.stringContaining('the app Tasks (127.0.0.1:1)')]);
  expect(told[0]).toContain('the text “language”: look in Settings › AI');
  stop();
});
