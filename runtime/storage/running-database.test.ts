import { closeSync, linkSync, openSync, readdirSync, readFileSync, readlinkSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { attempt } from '../../common/attempt.ts';
import { copyFile, readFileSync as readChecked } from '../../machine/files/open-file.ts';
import { readTextCapped } from '../../machine/files/read-text-capped.ts';
import { readTextFile, readTextFileAsync } from '../../machine/files/read-text-file.ts';
import { readHead } from '../../machine/files/read-window.ts';
import { callers, callMethod } from '../../tests/support/call-method.ts';
import { toolsOf } from '../../tests/support/call-tool.ts';
import { databaseAt } from '../../tests/support/database-at.ts';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import { readBytes, sha256OfFile } from '../media/store/file-pieces.ts';
import { currentSchema } from './data-file/schema-version.ts';
import { databaseFile } from './data-paths.ts';

const refused = "running company's database";
const limits = { maxBytes: Infinity };
// Only Linux tells which locks a process holds.
const onLinux = test.runIf(process.platform === 'linux');

/** Asks the open files themselves: the system's list of all locks leaves some out while other processes let go of theirs. */
function isLocked(path: string): boolean {
  const open = readdirSync('/proc/self/fd').filter((fd) => attempt(() => readlinkSync(`/proc/self/fd/${fd}`)) === path);
  return open.some((fd) => readFileSync(`/proc/self/fdinfo/${fd}`, 'utf8').includes('\nlock:'));
}

onLinux.each([
  ['secrets.import', {}, refused],
  ['files.write', { content: 'x' }, refused],
  ['files.writePath', { text: 'x' }, refused],
  ['shell.exec', { command: 'echo secret://ci > /dev/null; ls ostrel.db' }, 'ostrel.db'],
])('%s leaves the running database its lock', async (name, args, answer) => {
  const { services, ben, chat } = await testCompany();
  services.settings.update({ security: { mode: 'trust' } });
  // While a command runs for a colleague, the gate looks into all files that are written.
  services.kv.set('files-being-written', 'run ', { people: ['dana'], from: 0 }, 0);
  const { data } = services.paths;
  const path = databaseFile({ data });
  expect(isLocked(path)).toBe(true);
  const call = toolsOf(services, ben, { conversationId: chat([ben]) });
  const step =
    name === 'files.writePath'
      ? callMethod(services, name, { path, ...args }, callers.agent(ben)).catch(String)
      : call(name, name === 'shell.exec' ? { cwd: data, ...args } : { path, ...args }).then(({ text }) => text);
  expect(await step).toContain(answer);
  expect(isLocked(path)).toBe(true);
});

onLinux.each<[string, (link: string) => unknown]>([
  ['a note', (link) => readTextFile(link, limits)],
  ['a note that is read later', (link) => readTextFileAsync(link, limits)],
  ['a skill', (link) => readTextCapped(link, Infinity)],
  ['a picture', (link) => readHead(link, 64)],
  ['a mirrored file', sha256OfFile],
  ['a file for another PC', (link) => readBytes(link, 0)],
  ['any text', (link) => readChecked(link, 'utf8')],
  ['any copy', (link) => copyFile(link, `${link}.copy`)],
])('%s that is a link to the running database leaves it its lock', async (_, read) => {
  const folder = tempFolder();
  const path = join(folder, 'company.db');
  const db = databaseAt(currentSchema, path);
  const link = join(folder, 'SKILL.md');
  for (const held of [path, `${path}-shm`]) {
    for (const make of [linkSync, symlinkSync]) {
      make(held, link);
      await Promise.resolve(link)
        .then(read)
        .catch(() => {});
      expect(isLocked(held)).toBe(true);
      rmSync(link);
    }
  }
  // What none of these may do.
  closeSync(openSync(path, 'r'));
  expect(isLocked(path)).toBe(false);
  db.close();
  // Nothing is held any more, so the file is one like others.
  expect(readChecked(path).length).toBeGreaterThan(0);
});
