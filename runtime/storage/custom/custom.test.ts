import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { EventBus } from '../event-bus.ts';
import { openFileProblems } from '../text-files/open-file-problems.ts';
import { DataFolderWatcher } from '../watcher/data-folder-watcher.ts';
import { listPages, pageHtml } from './pages.ts';
import { readTheme, watchTheme } from './theme.ts';

/** Without those that other tests of this process left behind. */
const problemsOf = (name: string) => openFileProblems.list().filter(({ label }) => label === name);

const patience = { timeout: 20_000 };

it('lists pages, prefers the HTML form and wraps a script so that it cannot leave its element', () => {
  const data = tempFolder();
  const files = { 'intro.js': '1', 'intro.html': '<p>', '.hidden.html': '', 'notes.txt': '', 'a<&b.JS': '"</SCRIPT>"' };
  for (const [name, text] of Object.entries(files)) writeFileAtomic(join(data, 'pages', name), text);
  mkdirSync(join(data, 'pages/x.html'));

  expect(listPages(data).map(({ name }) => name)).toEqual(['a<&b', 'intro']);
  expect(pageHtml(data, 'intro')).toBe('<p>');
  expect(pageHtml(data, 'a<&b')).toBe(
    '<!doctype html><html><head><title>ab</title></head><body><script type="module">"<\\/script>"</script></body></html>',
  );
  expect(() => pageHtml(data, '../pages/intro')).toThrow(
    `There is no page "../pages/intro" in ${join(data, 'pages')}.`,
  );
});

it('announces edits of the theme and the pages, and forgets the problem of a deleted page', async () => {
  const { paths, bus } = await testServices();
  const heard = vi.fn();
  bus.onAny(heard);
  writeFileSync(join(paths.data, 'theme.css'), 'a { color: red }\n');
  await vi.waitFor(() => expect(heard).toHaveBeenCalledWith('theme.updated', { css: 'a { color: red }' }), patience);

  const page = join(paths.data, 'pages/broken.html');
  writeFileAtomic(page, '\0');
  expect(() => pageHtml(paths.data, 'broken')).toThrow('Page "broken" cannot be read (not UTF-8 text).');
  expect(problemsOf('pages/broken.html')).toMatchObject([{ label: 'pages/broken.html' }]);
  rmSync(page);
  await vi.waitFor(() => expect(heard).toHaveBeenCalledWith('pages.updated', { pages: [] }), patience);
  expect(problemsOf('pages/broken.html')).toEqual([]);
});

it('gives the theme to every device, and the pages only over a secure connection', async () => {
  const services = await testServices();
  writeFileAtomic(join(services.paths.data, 'theme.css'), 'a {}');
  writeFileAtomic(join(services.paths.data, 'pages/intro.html'), '<p>');
  expect(await callMethod(services, 'theme.get', {}, callers.lanPhone)).toEqual({ css: 'a {}' });
  expect(await callMethod(services, 'pages.list')).toMatchObject([{ name: 'intro' }]);
  expect(await callMethod(services, 'pages.read', { name: 'intro' })).toEqual({ html: '<p>' });
  await expect(callMethod(services, 'pages.read', { name: 'intro' }, callers.lanPhone)).rejects.toMatchObject({
    code: 'forbidden',
  });
});

it('moves a theme from its former place', () => {
  const [root, log] = [tempFolder(), memoryLog()];
  writeFileAtomic(join(root, 'custom/theme.css'), 'old');
  watchTheme(root, new DataFolderWatcher({ root, log, clock: new ManualClock() }), new EventBus(), log);
  expect(readTheme(root)).toBe('old');
});
