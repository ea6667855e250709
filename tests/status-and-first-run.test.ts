import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { Message } from '../common/records/message.ts';
import { appVersion } from '../common/version.ts';
import { FakeGitHub } from '../fakes/fake-github.ts';
import { databaseFile } from '../runtime/storage/data-paths.ts';
import { Database } from '../runtime/storage/database.ts';
import { KvStore } from '../runtime/storage/kv-store.ts';
import { distDir } from '../scripts/folders.ts';
import { insertRows } from './support/insert-rows.ts';
import { patternRoles } from './support/pattern-roles.ts';
import { crashAndRestart, launchRuntime } from './support/runtime.ts';
import type { RuntimeProcess } from './support/runtime-process.ts';
import { tempFolder } from './support/temp-folder.ts';
import { talk } from './turns/talk.ts';

const noticeOf = async (runtime: RuntimeProcess) => (await runtime.call('system.info')).notice?.text;

async function whileStopped(runtime: RuntimeProcess, change: (db: Database) => void): Promise<void> {
  await runtime.stop();
  const db = new Database(databaseFile(runtime));
  change(db);
  db.close();
}

test('STATUS.md follows a settings.json that is broken, half mended and mended, and says where the edit is', async () => {
  const { data } = await launchRuntime();
  const status = expect.poll(() => readFileSync(join(data, 'STATUS.md'), 'utf8'));
  const file = join(data, 'settings.json');
  await status.toMatch(/\nok – Settings: settings\.json applied\n.*\nnone since this start\n$/s);
  const good = readFileSync(file, 'utf8');

  writeFileSync(file, good.slice(0, -10));
  await status.toMatch(/\nneeds you – Settings: settings\.json.* warn: settings\.json not fully applied/s);
  const badLanguage = good.replace('"language": "en"', '"language": 7');
  const keptIn =
    'needs you – Settings: section profile of settings.json not applied (the last good values stay; the edit is kept in';
  writeFileSync(file, badLanguage);
  await status.toContain(`${keptIn} settings.json under "Not applied")`);
  expect(readFileSync(file, 'utf8')).toMatch(/\/\/ Not applied .*"language": 7/s);

  const alsoSecurity = badLanguage.replace('"mode": null', '"mode": "secure"');
  writeFileSync(file, alsoSecurity);
  await status.toContain(`${keptIn} settings.rejected.json)`);
  expect(readFileSync(join(data, 'settings.rejected.json'), 'utf8')).toBe(alsoSecurity);
  writeFileSync(file, good);
  await status.toContain('ok – Settings: settings.json applied');
  expect(existsSync(join(data, 'boot.json'))).toBe(false);
});

test('a start after a kill in the middle of work says so, and the next one says nothing', async () => {
  const { runtime, say, calling } = await talk();
  expect(await noticeOf(runtime)).toBeUndefined();
  await say('Hello [[hang:shell {}]]');
  await calling('shell');
  await runtime.stop('SIGKILL');

  const again = await talk({ data: runtime.data });
  expect(await noticeOf(again.runtime)).toBe('Restarted after an interruption · 0 tasks continued');
  await again.runsAre('interrupted', 'done');
  expect(await noticeOf(await crashAndRestart(again.runtime))).toBeUndefined();
});

test('a new owner is greeted, hires the starter team, and their Manager hears of the next update', async () => {
  const { runtime, agentId, chatId, lines } = await talk();
  await runtime.call('settings.update', { profile: { name: 'Ada' } });
  expect(await runtime.call('onboarding.movedData')).toEqual({ moved: null });
  expect(await runtime.call('onboarding.start')).toEqual({ conversationId: chatId });
  const greeting: Partial<Message>[] = [{ authorId: 'human' }, { body: expect.stringMatching(/^Hi Ada, /) }];
  expect(await lines()).toMatchObject(greeting);

  const [, ...hires] = patternRoles(readFileSync(join(distDir, 'resources/patterns/starter.md'), 'utf8'));
  for (const { name, template, mode, reportsTo } of hires) {
    const managerId = reportsTo === 'Manager' ? agentId : undefined;
    const hired = await runtime.call('agents.create', { name, template, managerId });
    expect([hired.name, hired.mode, hired.managerId]).toEqual([name, mode, managerId]);
  }

  await whileStopped(runtime, (db) => new KvStore(db).set('system', 'version', '0.3.0', 0));
  const updated = await talk({ data: runtime.data });
  expect(await noticeOf(updated.runtime)).toBe(`Updated to ${appVersion} · 0 tasks continued`);
  await expect.poll(() => updated.runtime.call('agents.runs', { id: agentId })).toMatchObject([{ status: 'done' }]);
  expect(updated.runtime.log().map(({ msg }) => msg)).toContain('update note: personal manager woken');
  expect(updated.runtime.problems()).toEqual([]);
});

test('a yes to the star without a GitHub sign-in opens the page and sends nothing', async () => {
  const github = new FakeGitHub();
  onTestFinished(() => github.close());
  const bin = tempFolder();
  writeFileSync(join(bin, 'xdg-open'), `#!/bin/sh\necho "$1" >> "${bin}/opened"\n`);
  chmodSync(join(bin, 'xdg-open'), 0o700);

  const first = await launchRuntime();
  const todo = { id: 't', status: 'done', assignee_kind: 'human', widget: { id: 'tamsel-star' } };
  await whileStopped(first, (db) => insertRows(db, 'tasks', { ...todo, result: { answer: { choices: ['yes'] } } }));
  const env = {
    PATH: bin,
    TAMSEL_GITHUB_API: await github.listen(),
    TAMSEL_GITHUB_WEB: 'http://127.0.0.1:1',
    TAMSEL_GITHUB_REPOSITORY: 'maker/project',
  };
  await launchRuntime({ data: first.data, env });
  await expect.poll(() => readFileSync(join(bin, 'opened'), 'utf8')).toBe('http://127.0.0.1:1/maker/project\n');
  expect(github.requests).toEqual([]);
});
