import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import http from 'node:http';
import https from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { expect, onTestFinished, test } from 'vitest';
import { testCertificate } from '../../../runtime/connectors/mail/wire/certificate.test-support.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import type { UpdaterEvent } from '../updater.ts';
import { fetchInto } from './download-file.ts';
import { FeedUpdater } from './feed-updater.ts';

const file = 'tamsel-linux-x64.deb';
const feedName = 'latest-linux.json';
const base64Sum = (text: string) => createHash('sha512').update(text).digest('base64');
const feedOf = (version: string, text: string, sha512 = base64Sum(text)) =>
  JSON.stringify({ version, files: [{ url: file, sha512, size: text.length }] });

type Answer = string | { to: string } | { endless: true };

function* endlessly() {
  while (true) yield 'new version'.repeat(1_000);
}

/** A feed on this machine, whose answers the test may change. */
async function setUp() {
  const answers: Record<string, Answer> = {};
  const asked: string[] = [];
  const server = http.createServer(({ url = '' }, response) => {
    const name = url.split('/').at(-1) ?? '';
    asked.push(name);
    const answer = answers[name];
    if (answer === undefined) response.writeHead(404).end();
    else if (typeof answer === 'string') response.end(answer);
    else if ('to' in answer) response.writeHead(302, { location: answer.to }).end();
    else Readable.from(endlessly()).pipe(response);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  const folder = tempFolder();
  const feed = `http://127.0.0.1:${(server.address() as AddressInfo).port}/releases`;
  const updater = new FeedUpdater({ feed, platform: 'linux', version: '1.0.0', file, folder });
  const events: UpdaterEvent['type'][] = [];
  updater.on(({ type }) => events.push(type));
  const release = (version: string, text: string) => {
    answers[feedName] = feedOf(version, text);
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

test('what another company has installed is neither fetched nor installed again', async () => {
  const { feed, asked, release } = await setUp();
  release('2.0.0', 'new version');
  const done: string[] = [];
  const installer = {
    quitAndInstall: () => void done.push('installed'),
    installed: { version: async () => '2.0.0', quitAndRestart: () => void done.push('restarted') },
  };
  const updater = new FeedUpdater({ feed, platform: 'linux', version: '1.0.0', file, folder: tempFolder(), installer });
  updater.on(({ type }) => done.push(type));
  await updater.checkForUpdates();
  updater.quitAndInstall();
  expect([done, asked]).toEqual([['update-installed', 'restarted'], []]);
});

test.each<[string, string, Answer, string]>([
  ['a file cut short', file, 'new', 'ERR_UPDATER_SHA512'],
  ['another file of the same size', file, 'old version', 'ERR_UPDATER_SHA512'],
  ['a file without an end', file, { endless: true }, 'ERR_UPDATER_SHA512'],
  ['a file at an unencrypted address', file, { to: 'http://releases.example/new' }, 'ERR_UPDATER_NOT_HTTPS'],
  ['a file that is always elsewhere', file, { to: file }, 'ERR_UPDATER_REDIRECTS'],
  ['a feed without an end', feedName, { endless: true }, 'ERR_UPDATER_INVALID_FEED'],
  [
    'a feed at an unencrypted address',
    feedName,
    { to: `http://releases.example/${feedName}` },
    'ERR_UPDATER_NOT_HTTPS',
  ],
  ['a feed without a checksum', feedName, feedOf('1.1.0', 'new version', ''), 'ERR_UPDATER_FILE_NOT_FOUND'],
  ['an older version', feedName, feedOf('0.9.0', 'new version'), 'ERR_UPDATER_FILE_NOT_FOUND'],
])('%s is never kept for an install', async (_, name, answer, code) => {
  const { updater, events, answers, folder, release } = await setUp();
  release('1.1.0', 'new version');
  answers[name] = answer;
  const update = async () => {
    await updater.checkForUpdates();
    await updater.downloadUpdate();
  };
  await expect(update()).rejects.toMatchObject({ code });
  expect(events).not.toContain('update-downloaded');
  expect(readdirSync(folder, { recursive: true }).filter((path) => path !== '1.1.0')).toEqual([]);
});

test('a server that cannot prove its name gets no question', async () => {
  const asked: unknown[] = [];
  const server = https.createServer(testCertificate, ({ url }, response) => {
    asked.push(url);
    response.end(feedOf('1.1.0', 'new version'));
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  const feed = `https://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const updater = new FeedUpdater({ feed, platform: 'linux', version: '1.0.0', file, folder: tempFolder() });
  await expect(updater.checkForUpdates()).rejects.toThrow('fetch failed');
  expect(asked).toEqual([]);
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
