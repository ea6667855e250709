import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { attempt } from '../../../common/attempt.ts';
import { openLinuxServices } from '../../../desktop/platform/linux/services/linux-services.ts';
import { playSession } from './play-session.ts';

test('a question and two kinds of file dialogs, answered by keys', async () => {
  const session = await playSession();
  const { env, run, pressUntil } = session;
  const openServices = async (more: NodeJS.ProcessEnv) => {
    const services = await openLinuxServices({ env: { ...env, ...more }, icon: '', log: () => {} });
    onTestFinished(() => void attempt(() => services.close()));
    return services;
  };
  const press = async (title: string, ...keys: string[]) => {
    await expect.poll(() => run('xdotool', 'getwindowfocus', 'getwindowname')).toContain(title);
    await run('xdotool', 'key', ...keys);
  };
  session.start('openbox');

  const { dialogs, close } = await openServices({});
  const question = { title: 'Tamsel', message: 'Quit <b>now</b>?', buttons: ['Quit', 'Keep open'], cancel: 0 };
  const answer = dialogs.ask(question);
  await press('Tamsel', 'Tab', 'Return');
  expect(await answer).toBe(1);

  const folder = join(env.HOME!, 'in');
  mkdirSync(folder);
  const [photo, video, text] = ['a b%20#.png', 'b.MOV', 'c\nd.txt'].map((name) => join(folder, name));
  const paths = [photo!, video!, text!];
  for (const path of paths) writeFileSync(path, 'x');
  const pictures = dialogs.choose({ kind: 'images', many: true });
  await press('Choose photos and videos', 'slash');
  await run('xdotool', 'type', `${folder.slice(1)}/`);
  await pressUntil(pictures, 'ctrl+a', 'Return');
  expect(await pictures).toEqual([photo, video]);

  const files = (await openServices({ DBUS_SESSION_BUS_ADDRESS: '', XDG_RUNTIME_DIR: '' })).dialogs.choose({
    kind: 'files',
    many: true,
  });
  await press('Choose files', 'slash');
  await run('xdotool', 'type', `${folder.slice(1)}/`);
  await pressUntil(files, 'ctrl+a', 'Return');
  expect(await files).toEqual(paths);

  const unanswered = dialogs.ask(question);
  await expect.poll(() => run('xdotool', 'getwindowfocus', 'getwindowname')).toContain('Tamsel');
  close();
  expect(await unanswered).toBe(question.cancel);
});
