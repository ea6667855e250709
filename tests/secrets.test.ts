import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { attempt } from '../common/attempt.ts';
import { filesHolding } from './support/folder-files.ts';
import { launchRuntime } from './support/runtime.ts';
import { talk } from './turns/talk.ts';

const key = `ghp_${'a1B2'.repeat(9)}`;

test('a key typed into a chat reaches the agent as a handle, and is in no file in the clear', async () => {
  const { runtime, page, say, chatId, answers, runsAre } = await talk();
  await page.call('ui.saveDraft', { conversationId: chatId, text: `Token for CI: ${key}` });
  const line = await say(`Token for CI: ${key}`);
  await runsAre('done');
  expect((await answers())[0]?.body).toContain('Token for CI: secret://sec_token-for-ci');
  await page.call('messages.edit', { id: line.id, body: `Or ${key}2` });
  expect(await page.call('secrets.list')).toHaveLength(2);

  await runtime.stop('SIGKILL');
  expect(filesHolding(runtime.data, 'sec_token-for-ci')).not.toEqual([]);
  expect([filesHolding(runtime.data, key), runtime.problems()]).toEqual([[], []]);
});

test('after a restart the first answer is masked in every form, beside a value that cannot be read', async () => {
  const password = 'Tr0ub4dor&3ü?>~';
  const first = await launchRuntime();
  const save = (id: string, kind: string, value: string) => first.call('secrets.save', { id, label: id, kind, value });
  await save('lost', 'note', 'sealed elsewhere');
  await save('pw', 'password', password);
  await save('door', 'password', '4711');
  await save('otp', 'totp', 'JBSWY3DPEHPK3PXP');
  await first.stop('SIGKILL');
  first.withData((db) => db.run("UPDATE secrets SET cipher = randomblob(40) WHERE id = 'lost'"));

  const { runtime, say, answers, runsAre } = await talk({ data: first.data });
  const encoded = (['base64', 'base64url', 'hex'] as const).map((form) => Buffer.from(password).toString(form));
  const forms = [password, ...encoded, encodeURIComponent(password), [...password].join(' - ')];
  await say(`${forms.join(', ')}, jbsw y3dp ehpk 3pxp, ${runtime.launchToken}, PIN: 4711`);
  await runsAre('done');
  expect((await answers())[0]?.body).toContain(
    `] ${'secret://pw, '.repeat(6)}secret://otp, ‹secret:runtime-token›, PIN: secret://door`,
  );
  expect(await runtime.call('secrets.list')).toContainEqual(expect.objectContaining({ id: 'lost', unreadable: true }));
  expect(runtime.problems()).toMatchObject([{ msg: 'secret unreadable on this PC' }]);
});

test("the person's edit of a secrets file is taken and its key leaves the file, or it is kept beside it", async () => {
  const { runtime, page } = await talk();
  await page.subscribe('system');
  const folder = join(runtime.data, 'secrets');
  const read = (name: string) => attempt(() => readFileSync(join(folder, name), 'utf8')) ?? '';
  const saveAsEditor = (name: string, text: string) => {
    writeFileSync(join(folder, `.${name}.swp`), text);
    renameSync(join(folder, `.${name}.swp`), join(folder, name));
  };
  await page.call('secrets.import', { text: 'name,url,username,password\nShop,shop.example,dana,shop-secret-1' });
  await expect.poll(() => read('logins.md')).toMatch(/- fields: username · text · secret:\S+; password/);

  saveAsEditor('logins.md', `${read('logins.md').replace('## Shop', '## Web shop')}\nToken for CI: ${key}\n`);
  await expect.poll(() => read('logins.md')).toContain('Token for CI: secret://sec_token-for-ci');
  expect(await page.call('secrets.groups')).toMatchObject([{ label: 'Web shop' }]);
  await expect.poll(() => page.heard('secrets.changed')).not.toEqual([]);

  saveAsEditor('wifi.md', 'The guest network has shop-secret-1 too.');
  await expect.poll(() => read('wifi.rejected.md')).toMatch(/^The guest network has secret:\/\/\S+ too\.$/);
  expect((await page.call('secrets.folder')).notices).toMatchObject([{ id: 'wifi', problem: 'invalid' }]);
  await runtime.stop('SIGKILL');
  expect([key, 'shop-secret-1'].flatMap((value) => filesHolding(runtime.data, value))).toEqual([]);
});
