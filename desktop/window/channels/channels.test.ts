import { expect, test, vi } from 'vitest';
import { portPair } from '../../../common/desktop/port-pair.ts';
import { OstrelError } from '../../../common/errors.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { playedWindow } from '../played-window.test-support.ts';
import { PortHandOver } from './hand-over-port.ts';
import { type PageWishes, servePage } from './page-channels.ts';
import { WindowChannel } from './window-channel.ts';

function loadedPage() {
  const timers = new ManualTimers(new ManualClock());
  const channel = new WindowChannel({ onReadyChange() {}, onLoaded() {}, timers });
  const played = playedWindow();
  channel.attach(played.page);
  return { channel, played, timers };
}

test('the newest twenty messages wait for the page to load', () => {
  const { channel, played } = loadedPage();
  for (let number = 1; number <= 21; number++) channel.sendWhenLoaded('app:navigate', number);
  expect(played.sent).toEqual([]);
  channel.finishedLoading();
  expect(played.sent.map(({ args }) => args[0])).toEqual(Array.from({ length: 20 }, (_, at) => at + 2));
});

test('a restart waits for the page to save, but not for a page that is silent, loading or gone', async () => {
  const { channel, played, timers } = loadedPage();
  expect(await channel.prepareRestart(3000)).toBe(true);
  channel.finishedLoading();
  const ask = () => {
    const answer = channel.prepareRestart(3000);
    return { answer, id: played.sent.at(-1)?.args[0] };
  };
  const failed = ask();
  channel.ack(failed.id, false);
  expect(await failed.answer).toBe(false);
  const silent = ask();
  await timers.pass(3000);
  expect(await silent.answer).toBe(false);
  const gone = ask();
  channel.detach();
  expect(await gone.answer).toBe(true);
});

test('a page gets one port at a time for each lease, and a port that comes too late is closed', async () => {
  const { channel, played } = loadedPage();
  const ports = Array.from({ length: 4 }, portPair);
  let next = 0;
  const desktopPort = vi.fn(async () => ports[next++]?.[0]);
  const handOver = new PortHandOver({ channel, desktopPort, log() {}, refusal() {} });
  const lease = 'ab'.repeat(16);
  await handOver.give(`${lease}.0`);
  await handOver.give(`${lease}.0`);
  await handOver.give('mine.1');
  await handOver.give(`${lease}.1`);
  expect(played.sent.map(({ args, port }) => (port ? 'port' : args[0]))).toEqual([
    'port',
    'in_use',
    'bad_request',
    'port',
  ]);

  // The runtime goes on, but has dropped the page with the ids that it held.
  ports[1]![1].close();
  await vi.waitFor(async () => {
    await handOver.give(`${lease}.1`);
    expect(played.sent.at(-1)?.port).toBeTruthy();
  });
  await handOver.give(`${lease}.1`);
  expect(played.sent.at(-1)?.args[0]).toBe('in_use');

  const closed = vi.fn();
  ports[3]![1].onClose(closed);
  const late = handOver.give(`${lease}.2`);
  channel.attach(playedWindow().page);
  await late;
  expect(closed).toHaveBeenCalled();
});

test('a page hears why something failed, and nothing of the system’s own words', async () => {
  const { channel, played } = loadedPage();
  const openOutside = vi.fn(async () => {});
  const pick = vi
    .fn()
    .mockRejectedValueOnce(new OstrelError('conflict', 'Later.'))
    .mockRejectedValueOnce(Object.assign(new Error('ENOENT: /home/ada'), { syscall: 'open' }));
  const wishes = { channel, openOutside, files: { pick }, arming: {}, pictures: {}, ports: {}, window: {}, broker: {} };
  servePage(played.page, wishes as unknown as PageWishes);
  const ask = async (...question: unknown[]) => {
    const before = played.sent.length;
    played.says('ask', 1, ...question);
    await vi.waitFor(() => expect(played.sent.length).toBe(before + 1));
    return played.sent.at(-1)?.args[1];
  };
  expect(await ask('files:pick', 'files')).toEqual({ ok: false, error: { code: 'conflict', message: 'Later.' } });
  expect(await ask('files:pick', 'files')).toMatchObject({ error: { message: 'The app could not do this.' } });
  expect(await ask('constructor')).toMatchObject({ ok: false });
  for (const address of ['file:///etc/passwd', 'javascript:alert(1)', 'https://app.app.invalid/', 7])
    expect(await ask('shell:open-external', address)).toMatchObject({ error: { code: 'bad_request' } });
  expect(await ask('shell:open-external', 'https://example.org/a')).toMatchObject({ ok: true });
  expect(openOutside.mock.calls).toEqual([['https://example.org/a']]);
});
