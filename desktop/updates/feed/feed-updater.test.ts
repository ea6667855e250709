import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import http from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import type { UpdaterEvent } from '../updater.ts';
import { fetchInto } from './download-file.ts';
import { FeedUpdater } from './feed-updater.ts';

const file = 'tamsel-linux-x64.deb';
const base64Sum = (text: string) => createHash('sha512').update(text).digest('base64');

/** A feed on this machine, whose answers the test may change. */
async function setUp() {
  const answers: Record<string, string | { to: string }> = {};
  const asked: string[] = [];
  const server = http.createServer(({ url = '' }, response) => {
    const name = url.split('/').at(-1) ?? '';
    asked.push(name);
    const answer = answers[name];
    if (answer === undefined) response.writeHead(404).end();
    else if (typeof answer === 'string') response.end(answer);
    else response.writeHead(302, { location: answer.to }).end();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  const folder = tempFolder();
  const feed = `http://127.0.0.1:${(server.address() as AddressInfo).port}/releases`;
  const updater = new FeedUpdater({ feed, platform: 'linux', version: '1.0.0', file, folder });
  const events: UpdaterEvent['type'][] = [];
  updater.on(({ type }) => events.push(type));
  const release = (version: string, text: string, sha512 = base64Sum(text)) => {
    answers['latest-linux.json'] = JSON.stringify({ version, files: [{ url: file, sha512, size: text.length }] });
    answers[file] = text;
  };
  return { updater, feed, answers, asked, events, folder, release };
}

test('a newer release is announced, fetched once and kept until it runs', async () => {
  const { updater, events, asked, feed, folder, release } = await setUp();
  release('1.0.0', 'same');
  await updater.checkForUpdates();
  expect(events.splice(0)).toEqual(['checking-for-update', 'update-not-available']);

  release('1.1.0', 'new version');
  const [dead, live] = ['dead.part', 'live.part'].map((name) => join(folder, '1.1.0', name)) as [string, string];
  mkdirSync(join(folder, '1.1.0'));
  for (const part of [dead, live]) writeFileSync(part, 'new');
  utimesSync(dead, 1, 1);
  await updater.checkForUpdates();
  await updater.downloadUpdate();
  expect([existsSync(dead), existsSync(live)]).toEqual([false, true]);
  expect(events).toEqual(['checking-for-update', 'update-available', 'download-progress', 'update-downloaded']);
  expect(readFileSync(join(folder, '1.1.0', file), 'utf8')).toBe('new version');
  await updater.downloadUpdate();
  expect(asked.filter((name) => name === file)).toHaveLength(1);
  const next = new FeedUpdater({ feed, platform: 'linux', version: '1.1.0', file, folder });
  await next.checkForUpdates();
  expect(readdirSync(folder)).toEqual([]);
});

test.each([
  ['another checksum', 'new version', base64Sum('old version'), 'ERR_UPDATER_SHA512'],
  ['no checksum', 'new version', '', 'ERR_UPDATER_FILE_NOT_FOUND'],
])('a file with %s is not kept', async (_, text, sum, code) => {
  const { updater, events, folder, release } = await setUp();
  release('1.1.0', text, sum);
  await updater.checkForUpdates();
  await expect(updater.downloadUpdate()).rejects.toMatchObject({ code });
  expect(events).not.toContain('update-downloaded');
  expect(existsSync(join(folder, '1.1.0')) ? readdirSync(join(folder, '1.1.0')) : []).toEqual([]);
});

test('a download that hardly moves comes to an end', async () => {
  const server = http.createServer((_, response) => void response.write('n'));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/${file}`;
  const wanted = { url: file, sha512: base64Sum('new'), size: 3 };
  const download = fetchInto(join(tempFolder(), file), address, wanted, () => {}, 100);
  await expect(download).rejects.toMatchObject({ name: 'TimeoutError' });
});

test('a feed that sends on to an unencrypted address is not followed', async () => {
  const { updater, answers } = await setUp();
  answers['latest-linux.json'] = { to: 'http://releases.example/latest-linux.json' };
  await expect(updater.checkForUpdates()).rejects.toMatchObject({ code: 'ERR_UPDATER_NOT_HTTPS' });
});
