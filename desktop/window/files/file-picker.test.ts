import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import type { RuntimeClient } from '../../runtime/runtime-client.ts';
import { FilePicker } from './file-picker.ts';

function pickerOf(chosen: string[]) {
  const stored: string[] = [];
  const call = async (_: string, { path }: { path: string }) => stored.push(path);
  const picker = new FilePicker({ choose: async () => chosen }, { call } as unknown as RuntimeClient);
  return { picker, stored };
}

test('a folder gives its files and those below it, but leads nowhere else', async () => {
  const folder = tempFolder();
  mkdirSync(join(folder, 'b'));
  for (const [name, text] of Object.entries({ 'c.txt': 'c', 'b/a.txt': 'a', 'empty.txt': '' }))
    writeFileSync(join(folder, name), text);
  symlinkSync('/etc', join(folder, 'link'));
  const { picker, stored } = pickerOf([folder]);
  await picker.pick('folder');
  expect(stored).toEqual([join(folder, 'b/a.txt'), join(folder, 'c.txt')]);
  await expect(pickerOf([tempFolder()]).picker.pick('folder')).rejects.toThrow('This folder has no files to attach.');
  expect(await pickerOf([]).picker.pick('files')).toEqual([]);
});

test('a chosen file that cannot be looked at is not left out without a word', async () => {
  const path = join(tempFolder(), 'on a disk that went away');
  const { picker, stored } = pickerOf([path]);
  await picker.pick('files');
  expect(stored).toEqual([path]);
});

test('an agent’s home suggests its name', async () => {
  expect(await pickerOf(['/home/ada/web-shop']).picker.pickFolder('agent-home')).toMatchObject({
    home: '/home/ada/web-shop',
    name: 'Web Shop',
  });
  await expect(pickerOf(['//server/share']).picker.pickFolder('agent-home')).rejects.toThrow('Choose a local folder');
  expect(await pickerOf(['/tmp/x']).picker.pickFolder('backup')).toBe('/tmp/x');
  expect(await pickerOf([]).picker.pickFolder('backup')).toBeUndefined();
});
