import { existsSync, readdirSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { buildReport } from '../../../common/feedback/build-report.ts';
import { newTeamKeyPair, sealReport } from '../../../common/feedback/sealed-report.ts';
import { dayMs, hourMs, secondMs } from '../../../common/time/durations.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { feedbackRuntime } from '../feedback.test-support.ts';
import { FeedbackService } from '../feedback-service.ts';
import { readReceiver } from '../receiver.ts';

/** A PC of the maker's team that was set up to receive. */
async function teamPc() {
  const runtime = await feedbackRuntime();
  const { services, store, folder } = runtime;
  const serviceAccountPath = join(folder, 'key.json');
  writeFileSync(serviceAccountPath, store.keyFile());
  const { project, apiKey } = store.receiver('');
  const setup = { project, apiKey, serviceAccountPath };
  const { publicKey } = await services.feedback.setup(setup);
  const letter = async (id: string, report: object = {}, { key = publicKey, age = 0 } = {}) => {
    const text = buildReport({ id, createdAt: 5, text: 'x', appVersion: '1', os: 'linux' }, (same) => same);
    const bytes = new TextEncoder().encode(JSON.stringify({ ...JSON.parse(text), ...report }));
    const sealed = Buffer.from(await sealReport(key, bytes)).toString('base64');
    const fields = { v: { integerValue: '1' }, sealed: { bytesValue: sealed } };
    store.put(`feedback/${id}`, fields, services.clock.now() - age);
  };
  const { inbox } = services.feedback;
  const ids = async () => (await inbox.list()).map(({ id }) => id);
  const inStore = () => [...store.documents.keys()].map((path) => path.replace('feedback/', ''));
  const inboxFolder = join(services.paths.data, 'feedback-inbox');
  return { ...runtime, setup, inbox, letter, ids, inStore, inboxFolder };
}

test('letters are opened, and stay in the store for the rest of the team', async () => {
  const { inbox, letter, inStore, services } = await teamPc();
  const png = Buffer.from('\x89PNG\r\n\x1a\nrest', 'latin1').toString('base64');
  const images = [
    { mime: 'image/png', base64: btoa('no picture') },
    { mime: 'image/png', base64: png },
  ];
  await letter('one', { images, files: [{ name: '../a.txt', mime: 'text/plain', base64: btoa('hi') }] });
  expect(await inbox.fetch()).toEqual({ added: 1, unreadable: 0, more: false, total: 1 });
  expect(await inbox.fetch()).toMatchObject({ added: 0, total: 1 });
  expect(inStore()).toEqual(['one']);
  expect(await inbox.list()).toEqual([
    {
      id: 'one',
      receivedAt: services.clock.now(),
      text: 'x',
      createdAt: 5,
      appVersion: '1',
      os: 'linux',
      images: [{ mime: 'image/png', size: 12 }],
      files: [{ name: 'a.txt', mime: 'text/plain', size: 2 }],
    },
  ]);
  expect(await inbox.image('one', 0)).toEqual({ mime: 'image/png', dataBase64: png });
  expect(await inbox.file('one', 0)).toEqual({ name: 'a.txt', mime: 'text/plain', dataBase64: btoa('hi') });
  await expect(inbox.image('one', 1)).rejects.toThrow('This report has no such image.');
  await expect(inbox.file('../one', 0)).rejects.toThrow('Invalid report id.');
});

test('a deleted report does not come back, and a marked one goes after a week', async () => {
  const { inbox, letter, inStore, ids, store, services } = await teamPc();
  for (const id of ['a', 'b', 'c']) await letter(id);
  await inbox.fetch();
  store.broken = 503;
  inbox.remove('a');
  await expect.poll(() => services.log.problems()).toContain('feedback letter not deleted in the store');
  store.broken = undefined;
  expect(await inbox.fetch()).toMatchObject({ added: 0, total: 2 });

  await inbox.mark('b', 'done');
  expect(await inbox.mark('c', 'irrelevant')).toMatchObject({ handled: { as: 'irrelevant' } });
  expect(await inbox.mark('c', null)).not.toHaveProperty('handled');
  services.clock.advance(7 * dayMs);
  expect(await ids()).toEqual(['c']);
  await expect.poll(inStore).toEqual(['a', 'c']);
});

test('two hundred letters are taken at a time', async () => {
  const { inbox, letter } = await teamPc();
  for (let count = 0; count < 210; count++) await letter(`letter-${count}`);
  expect(await inbox.fetch()).toEqual({ added: 200, unreadable: 0, more: true, total: 200 });
  expect(await inbox.fetch()).toEqual({ added: 10, unreadable: 0, more: false, total: 210 });
});

test('what cannot be opened is kept aside while there is room, and only old letters leave the store', async () => {
  const { inbox, letter, inStore, inboxFolder, ids } = await teamPc();
  const { publicKey: key } = await newTeamKeyPair();
  for (let count = 0; count < 21; count++) await letter(`x${count}`, {}, { key });
  await letter('later', { v: 2 });
  await letter('with.dot');
  await letter('old', {}, { age: 720 * hourMs });
  await letter('old.dot', {}, { age: 720 * hourMs });
  expect(await inbox.fetch()).toEqual({ added: 1, unreadable: 23, more: false, total: 1 });
  expect(inStore()).toHaveLength(23);
  expect(await ids()).toEqual(['old']);
  const kept = () => readdirSync(join(inboxFolder, 'unreadable'));
  expect(kept()).toHaveLength(20);
  expect(await inbox.fetch()).toMatchObject({ added: 0, unreadable: 1 });
  utimesSync(join(inboxFolder, 'unreadable', kept()[0]!), 0, 0);
  await inbox.list();
  expect(kept()).toHaveLength(19);
});

test('a PC that receives looks into the store soon after its start, and says why it cannot', async () => {
  const { letter, ids, services, store, inbox } = await teamPc();
  await letter('one');
  const timers = new ManualTimers(services.clock);
  new FeedbackService(services, timers).start();
  await timers.pass(15 * secondMs);
  await expect.poll(ids).toEqual(['one']);

  store.broken = 403;
  await expect(inbox.fetch()).rejects.toThrow('Google refused the feedback service account.');
  store.close();
  await expect(inbox.fetch()).rejects.toThrow('The feedback mailbox could not be reached. Try again later.');
});

test('a damaged team key opens nothing, and so passes over nothing', async () => {
  const { inbox, letter, services, inStore, inboxFolder } = await teamPc();
  await letter('one');
  await services.secrets.save({ id: 'feedback-receiver-key', label: 'Key', kind: 'token', value: 'damaged' });
  await expect(inbox.fetch()).rejects.toThrow('The private key is not a 32-byte base64url X25519 key.');
  expect([inStore(), existsSync(inboxFolder)]).toEqual([['one'], false]);
});

test('setting up again keeps the key unless told otherwise, and a development build then sends to it', async () => {
  const { services, setup, receiverFile } = await teamPc();
  const { feedback, secrets } = services;
  const [again, fresh] = [await feedback.setup(setup), await feedback.setup({ ...setup, rotate: true })];
  expect(again).toMatchObject({ createdKey: false, receiverFile, rules: expect.stringContaining('service cloud') });
  expect(fresh).toMatchObject({ createdKey: true, project: 'made-up' });
  expect(fresh.publicKey).not.toBe(again.publicKey);
  expect(readReceiver(services)).toEqual({ ...fresh.receiver, endpoint: expect.stringMatching('http://127') });
  expect(secrets.redact(await secrets.use('feedback-receiver-key', 'system'))).toBe('secret://feedback-receiver-key');

  services.host.app.packaged = true;
  expect(await feedback.setup(setup)).not.toHaveProperty('receiverFile', expect.anything());
  expect(feedback.status()).toEqual({ sending: false, receiving: true });
});

test.each([
  [{ project: 'Made Up' }, 'The project id has 6–30 lower-case letters'],
  [{ apiKey: 'short' }, 'The web API key looks wrong'],
  [{ serviceAccountPath: 'key.json' }, 'Give the service account file as an absolute path.'],
  [{ serviceAccountPath: '/dev/zero' }, 'The service account file was not found.'],
  [{ project: 'another' }, 'The service account belongs to the project "made-up", not "another".'],
])('a setup with %j is refused', async (fault, refusal) => {
  const { services, setup } = await teamPc();
  await expect(services.feedback.setup({ ...setup, ...fault })).rejects.toThrow(refusal);
});
