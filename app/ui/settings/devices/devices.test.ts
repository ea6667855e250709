import { expect, onTestFinished, test, vi } from 'vitest';
import type { RelayState } from '../../../../common/devices/relay-state.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import type { DeviceView } from '../../../../common/records/device.ts';
import type { SessionInfo } from '../../../../common/records/session-info.ts';
import { answerAsk, askRequest } from '../../controls/layers/ask.ts';
import { agentList } from '../../data/organisation.ts';
import { session } from '../../foundation/link/session.ts';
import { meetCommand, meetingServerHint, phoneHint } from './connection/connection-section.tsx';
import { askRemoval } from './list/ask-removal.ts';
import { deviceHint, isStale } from './list/device-texts.ts';
import { pcsToUpdate } from './update/pc-action.ts';
import { versionText } from './update/pc-versions.ts';
import { updateNotice } from './update/update-pcs.ts';

const now = new Date(2026, 4, 12, 15).getTime();
const minutesAgo = (minutes: number) => now - minutes * 60_000;

function device(more: Partial<DeviceView>): DeviceView {
  const { kind = 'pc', status = 'online' } = more;
  return {
    id: 'a',
    name: 'A',
    role: 'home',
    fingerprint: 'f',
    addresses: [],
    caps: {},
    self: false,
    ...more,
    kind,
    status,
  };
}

test.each<[Partial<DeviceView>, string]>([
  [{ link: { rttMs: 999, at: now } }, 'PC · Online · 999 ms'],
  [{ link: { rttMs: 2000, slow: true, at: now } }, 'PC · Online · Slow connection · 2.0 s'],
  [{ link: { rttMs: 12, at: minutesAgo(6) } }, 'PC · Online'],
  [
    { status: 'offline', link: { rttMs: 12, at: now }, lastSeenAt: minutesAgo(3) },
    'PC · Not reachable · Last seen 3 min ago',
  ],
  [{ status: 'offline', away: { reason: 'update', at: minutesAgo(19) } }, 'PC · Updating… · since 19 min ago'],
  [
    { status: 'offline', away: { reason: 'update', at: minutesAgo(20) } },
    'PC · Not back after its update · 20 min ago',
  ],
  [{ status: 'offline', behind: 3 }, 'PC · Not reachable · Up to 3 changes behind'],
  [
    { untaken: ['secrets', 'spaces', 'people', 'file', 'home'] },
    'PC · Online · Some changes can’t get there yet: passwords, other changes and files',
  ],
  [{ status: 'offline', joinedAs: 'colleague' }, 'PC'],
  [{ away: { reason: 'quit', at: minutesAgo(1) } }, 'PC · Online'],
  [{ kind: 'phone', commOnly: true, lastSeenAt: minutesAgo(90) }, 'Phone · Last used just now · Communication only'],
  [
    { kind: 'browser', status: 'offline', link: { rttMs: 0, at: minutesAgo(4) }, lastSeenAt: minutesAgo(4) },
    'Browser · Last used 4 min ago',
  ],
  [{ kind: 'browser', asks: true, lastSeenAt: minutesAgo(0) }, 'This browser'],
])('a device with %j', (more, hint) => {
  expect(deviceHint(device(more), { now })).toBe(hint);
});

test('a PC is behind the newest other one that is still in the company; phones that rest for 30 days are stale', () => {
  const pc = (id: string, version: string, more?: object) => device({ id, name: id, caps: { version }, ...more });
  const pcs = [pc('Old', '1.9.0'), pc('Studio', '1.10.0'), pc('Gone', '2.0.0', { status: 'revoked' })];
  expect(pcs.slice(0, 2).map((one) => versionText(one, pcs))).toEqual(['1.9.0 – behind Studio 1.10.0', '1.10.0']);

  const lastSeenAt = minutesAgo(30 * 24 * 60);
  // What only ever comes to another PC has no time here but that of its pairing.
  const elsewhere = { kind: 'browser', pairedAt: lastSeenAt };
  const resting = [{ kind: 'phone', lastSeenAt }, elsewhere, { kind: 'pc', lastSeenAt }].map(
    (one) => ({ ...one, status: 'offline' }) as Partial<DeviceView>,
  );
  expect(isStale(device({ kind: 'browser', lastSeenAt }), now, '')).toBe(false);
  const stale = (onThisPc: string) => resting.map((one) => isStale(device(one), now, onThisPc));
  expect([stale(' on this PC'), stale('')]).toEqual([
    [true, false, false],
    [true, true, false],
  ]);
});

test('what a stolen PC has made up goes with one tick, and what was ever linked here is chosen by itself', async () => {
  const laptop = device({ id: 'laptop', n: 2 });
  const made = Array.from({ length: 300 }, (_, at) => device({ id: `made${at}`, n: 10 + at, addedBy: 2 }));
  const phone = device({ id: 'phone', kind: 'phone', n: 3, addedBy: 2, lastSeenAt: now });
  const removal = { through: 'Laptop', title: 'Remove?', body: '', confirmLabel: 'Remove' };
  const remove = vi.fn(async () => false);
  const asked = askRemoval(removal, [laptop], [laptop, phone, ...made], remove);
  expect(askRequest.value?.body).toBe('What a PC already has of the company can still be read on it.');
  const [first, ...others] = askRequest.value?.checks?.map(({ value }) => value) ?? [];
  expect(others).toEqual(['phone']);
  answerAsk({ text: '', checked: [first ?? ''], isRead: true });
  await asked;
  expect(remove).toHaveBeenCalledWith({ also: made.map(({ id }) => id), back: [] });
});

test.each([
  [['Cody'], 'Cody works there, and goes on at another PC. '],
  [['Cody', 'Ida'], 'Cody and Ida work there, and go on at another PC. '],
  [[], ''],
])('whoever removes a PC reads that %j work there', async (names, said) => {
  onTestFinished(() => void (agentList.value = []));
  const agents = [...names.map((name) => ({ name, deviceId: 'laptop' })), { name: 'Ben', deviceId: 'studio' }];
  agentList.value = agents.map((agent, at) => ({ ...agent, id: `1.1.${at}` }) as Agent);
  const removal = { through: 'Laptop', title: 'Remove?', body: '', confirmLabel: 'Remove' };
  const asked = askRemoval(removal, [device({ id: 'laptop' })], [], async () => false);
  expect(askRequest.value?.body).toBe(`${said}What a PC already has of the company can still be read on it.`);
  answerAsk(undefined);
  await asked;
});

test('only the person’s own PCs offer an update', () => {
  onTestFinished(() => void (session.value = null));
  session.value = { allowedMethods: ['system.update'] } as SessionInfo;
  const relations = [{}, { personId: 'ann' }, { joinedAs: 'employee' }, { joinedAs: 'colleague' }] as const;
  const old = relations.map((relation) => device({ caps: { version: '1.0.0' }, ...relation }));
  expect(pcsToUpdate([...old, device({ id: 'new', caps: { version: '2.0.0' } })])).toEqual([old[0]]);
});

test('a notice about several PCs counts those that get an update', () => {
  const notice = updateNotice([
    { name: 'A', answer: { ok: true, status: 'available', automaticInstall: false, availableVersion: '2.0.0' } },
    { name: 'B', answer: { ok: true } },
    { name: 'C', error: 'C is offline right now.' },
  ]);
  expect(notice).toEqual({
    title: 'Updating 1 of 3 PCs',
    body: 'A: install 2.0.0 by hand · B: asked · C: C is offline right now.',
    tone: 'error',
  });
});

test('the meeting server counts as off once its address is gone, and a full quota matters only while it is connected', () => {
  const hint = (address: string, state?: RelayState) => meetingServerHint(address, state, now);
  expect(hint('', { status: 'connected' })).toMatch(/^Off/);
  expect(hint('wss://a.test')).toBe('Connecting…');
  expect(hint('wss://a.test', { status: 'connected', peersOnline: 1, held: 'quota' })).toMatch(
    /^Connected · 1 linked PC online there · fallback at today’s limit, direct only until .*\d at the latest$/,
  );
  expect(hint('wss://a.test', { status: 'error', error: 'no such host', held: 'quota' })).toBe(
    'Not connected: no such host',
  );
  const phone = { deviceId: 'p', name: 'Pixel', direct: 0, relay: 2048 };
  expect(phoneHint({ ...phone, since: minutesAgo(24 * 60) }, now)).toMatch(/2 KB via the meeting server today$/);
  expect(phoneHint({ ...phone, since: minutesAgo(60) }, now)).toMatch(/server since \d/);
});

test.each([
  ["/opt/O'Neil/node", "RELAY_PORT=8787 '/opt/O'\\''Neil/node' '/meet.js'"],
  ["C:\\$money\\O'Neil\\node.exe", "$env:RELAY_PORT='8787'; & 'C:\\$money\\O''Neil\\node.exe' '/meet.js'"],
])('the meeting server is started by a path as it is: %s', (program, line) => {
  expect(meetCommand({ program, file: '/meet.js' })).toBe(line);
});
