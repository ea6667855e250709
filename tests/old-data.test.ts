import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { currentSchema } from '../runtime/storage/data-file/schema-version.ts';
import { fingerprint, writeFiles } from './support/folder-files.ts';
import { launchRuntime } from './support/runtime.ts';
import { tempFolder } from './support/temp-folder.ts';
import { talk } from './turns/talk.ts';

test('the folder of a runtime that was killed is taken over and asked about, and not one byte of it changes', async () => {
  const [old, data] = [tempFolder(), tempFolder()];
  const before = await talk({ data: old });
  await before.runtime.call('settings.update', { profile: { name: 'Ada' } });
  await before.say('Remember the oven');
  await before.runsAre('done');
  await before.runtime.stop('SIGKILL');
  expect(statSync(join(old, 'ostrel.db-wal')).size).toBeGreaterThan(0);
  writeFiles(old, { 'memory/oven.md': 'Hot.', 'theme.css': 'body {}', 'workspace/skills/bake/SKILL.md': 'Bake.' });
  const untouched = fingerprint(old);

  const note = { reason: 'start_fresh', path: old, at: 1 };
  writeFiles(data, { 'old-profile.json': JSON.stringify(note) });
  const runtime = await launchRuntime({ data });
  const logged = expect.poll(() => runtime.log().map(({ msg }) => msg));
  await logged.toContain('old data: the person is asked');

  const text = (name: string) => readFileSync(join(data, name), 'utf8');
  expect(['memory/oven.md', 'theme.css', 'workspace/skills/bake/SKILL.md'].map(text)).toEqual([
    'Hot.',
    'body {}',
    'Bake.',
  ]);
  expect((await runtime.call('settings.get')).profile.name).toBe('Ada');
  const [chat] = readdirSync(join(data, 'old-data/chats'));
  expect(text(`old-data/chats/${chat}`)).toMatch(/\*\*You\*\* · .*Remember the oven.*\*\*Manager\*\* · .*Echo/s);
  expect(text('old-data/REPORT.md')).toContain(`"Start fresh" on the repair screen (data version ${currentSchema}).`);
  expect(await runtime.call('onboarding.movedData')).toEqual({ moved: { ...note, restoreOffered: true } });

  const [todo] = await runtime.call('todos.list');
  await runtime.call('tasks.finish', { id: todo?.id, status: 'done', answer: { choices: ['yes'] } });
  await logged.toContain('old data: the person said yes');
  expect(await runtime.call('tasks.list', { assigneeKind: 'agent' })).toMatchObject([
    { title: 'Bring back what the person wants from the old Tamsel data' },
  ]);

  await runtime.stop();
  expect(fingerprint(old)).toEqual(untouched);
  expect([readdirSync(join(data, 'tmp')), runtime.problems()]).toEqual([[], []]);
});
