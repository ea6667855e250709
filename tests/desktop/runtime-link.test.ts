import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { keyringTexts } from '../../common/desktop/keyring-texts.ts';
import type { RuntimeClient } from '../../desktop/runtime/runtime-client.ts';
import { copiesDir, copyFiles } from '../../machine/companies/data-copies.ts';
import { lockCompany } from '../../runtime/start/lock-company.ts';
import { writeCopyManifest } from '../../runtime/storage/data-file/copies/copy-manifests.ts';
import { currentSchema } from '../../runtime/storage/data-file/schema-version.ts';
import { databaseFile } from '../../runtime/storage/data-paths.ts';
import { Database } from '../../runtime/storage/database.ts';
import { DeviceStore } from '../../runtime/storage/devices/device-store.ts';
import { desktopRuntime } from '../../scripts/folders.ts';
import { databaseAt } from '../support/database-at.ts';
import { emptyEnvironment } from '../support/empty-machine.ts';
import { testDevice } from '../support/numbered-pc.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { playDesktop } from './played-desktop.ts';

test('a runtime that is killed comes back, and a window that waits gets a new port', async () => {
  const desktop = playDesktop();
  const { link, children, statuses } = desktop;
  const window = await desktop.window();
  const agents = await window.call('agents.list');
  expect(agents.length).toBeGreaterThan(0);

  const heard: unknown[] = [];
  window.on('settings.updated', (event) => heard.push(event));
  await window.subscribe('system');
  await window.call('settings.update', { profile: { name: 'Ada' } });
  await expect.poll(() => heard.length).toBeGreaterThan(0);

  process.kill(children[0]!.pid!, 'SIGKILL');
  await expect.poll(() => link.status).toEqual({ state: 'restarting', inMs: 1_000 });
  expect(window.connected).toBe(false);
  const again = await desktop.window();
  expect(await again.call('agents.list')).toHaveLength(agents.length);
  const states = statuses.map(({ state }) => state).filter((state, index, all) => state !== all[index - 1]);
  expect(states).toEqual(['starting', 'up', 'restarting', 'starting', 'up']);
  expect(readFileSync(join(desktop.data, 'logs', 'main.log'), 'utf8')).toContain('[main] runtime exited with code');

  await again.call('system.restartRuntime');
  await expect.poll(() => children.length).toBe(3);
  expect(await (await desktop.window()).call('agents.list')).toHaveLength(agents.length);
  await link.stop();
  expect(children.map(({ pid }) => isRunning(pid))).toEqual([false, false, false]);
  expect(await link.desktopPort()).toBeUndefined();
});

test('nothing runs on when the desktop process is killed', async () => {
  const data = tempFolder();
  const pids = join(data, 'pids');
  const command = `echo $PPID $$ > ${pids}.part; mv ${pids}.part ${pids}; sleep 300`;
  const script = fileURLToPath(new URL('doomed-desktop.mjs', import.meta.url));
  const env = emptyEnvironment(join(data, '.home'), { OSTREL_FAKE_ENGINE: '1', OSTREL_WORKSPACE: data });
  const desktop = spawn(process.execPath, [script, desktopRuntime, data, command], { env, stdio: 'inherit' });
  onTestFinished(() => void desktop.kill('SIGKILL'));
  await expect.poll(() => existsSync(pids)).toBe(true);
  const left = [readRuntimePid(data), ...readFileSync(pids, 'utf8').trim().split(' ').map(Number)];
  expect(left.map(isRunning)).toEqual(left.map(() => true));
  desktop.kill('SIGKILL');
  await expect.poll(() => left.filter(isRunning)).toEqual([]);
});

test('a company that another process runs is left alone until that one ends', async () => {
  const data = tempFolder();
  const other = lockCompany(data);
  const { link, children } = playDesktop({ data });
  await expect.poll(() => link.status).toEqual({ state: 'starting', waitsFor: 'company' });
  expect(existsSync(databaseFile({ data }))).toBe(false);
  other.close();
  await expect.poll(() => link.isUp).toBe(true);
  expect(children).toHaveLength(1);
});

test('an agent’s tools use the desktop, whose channel no program of theirs gets', async () => {
  const html: string[] = [];
  const badges: number[] = [];
  const desktop = playDesktop({
    parts: {
      onBadge: ({ count }) => void badges.push(count),
      async printPdf(page) {
        html.push(page);
        return Buffer.from('%PDF-1.7');
      },
    },
  });
  const window = await desktop.window();
  const pdf = join(desktop.data, 'workspace', 'report.pdf');
  await useTool(window, 'files.write', { path: pdf, content: '# Figures' });
  await expect.poll(() => existsSync(pdf) && readFileSync(pdf, 'utf8')).toBe('%PDF-1.7');
  expect(html[0]).toContain('Figures</h1>');
  await window.call('files.openPath', { path: pdf, reveal: true });
  expect(desktop.asked).toContainEqual(['path', pdf, true]);

  const open = join(desktop.data, 'workspace', 'open.txt');
  await useTool(window, 'shell.exec', { command: `ls -l /proc/self/fd > ${open}.part; mv ${open}.part ${open}` });
  await expect.poll(() => existsSync(open)).toBe(true);
  expect(readFileSync(open, 'utf8')).not.toMatch(/ ([3-9]|\d\d+) -> socket:/);

  await window.call('settings.update', { security: { mode: 'secure' } });
  await useTool(window, 'shell.exec', { command: 'echo asked' });
  const notice = ['notice', 'Tamsel: Manager asks: Run echo asked'];
  await expect.poll(() => desktop.asked).toContainEqual(notice);
  await expect.poll(() => badges.at(-1)).toBeGreaterThan(0);
});

test('a company with a damaged data file is repaired in every way that the desktop has', async () => {
  const data = damagedCompany();
  const downloads = join(tempFolder(), 'Downloads');
  const asked: unknown[] = [];
  const desktop = playDesktop({
    data,
    parts: {
      repair: {
        fresh: async (schema) => void asked.push(['fresh', schema]),
        downloads: async () => downloads,
      },
    },
  });
  const inRepair = async () => {
    const window = await desktop.window();
    const state = await window.call('repair.state');
    expect(state).toMatchObject({ active: true, problem: { code: 'data_unreadable' }, canStartFresh: true });
    return window;
  };
  let window = await inRepair();
  await window.call('repair.exportData');
  expect(readdirSync(downloads)).toEqual([expect.stringMatching(/\.zip$/)]);
  await window.call('repair.retry');
  await expect.poll(() => desktop.children.length).toBe(2);
  window = await inRepair();
  await window.call('repair.restore', { id: '0.9.0' });
  await expect.poll(() => desktop.children.length).toBe(3);
  window = await desktop.window();
  expect(await window.call('repair.state')).toMatchObject({ active: false });
  expect((await window.call('agents.list')).length).toBeGreaterThan(0);

  await desktop.link.stop();
  writeFileSync(databaseFile({ data }), 'no database'.repeat(1000));
  desktop.link.start();
  await (await inRepair()).call('repair.startFresh', { folder: data });
  expect(asked).toEqual([['fresh', undefined]]);
});

test('a company waits in repair for its keyring, and keeps its key', async () => {
  let problem: string | undefined;
  let relaunches = 0;
  const desktop = playDesktop({
    keyringProblem: () => problem,
    parts: { repair: { relaunch: async () => void relaunches++ } },
  });
  const { deviceId } = await (await desktop.window()).call('system.info');
  await desktop.link.stop();
  problem = keyringTexts.closed;
  desktop.link.start();
  const window = await desktop.window();
  expect(await window.call('repair.state')).toMatchObject({ active: true, problem: { code: 'keyring_locked' } });
  await window.call('repair.retry');
  expect(relaunches).toBe(1);
  problem = undefined;
  await desktop.host.restart();
  expect((await (await desktop.window()).call('system.info')).deviceId).toBe(deviceId);
});

test('a company whose keyring was reset opens with a new key, and names what to enter again', async () => {
  let key = randomBytes(32);
  const desktop = playDesktop({ keyringKey: () => key });
  let window = await desktop.window();
  await window.call('secrets.save', { label: 'Shop', kind: 'password', value: 'correct horse battery' });
  const [agents, chats] = [await window.call('agents.list'), await window.call('chats.list')];
  await desktop.link.stop();
  const db = new Database(databaseFile(desktop));
  new DeviceStore(db).upsert(testDevice('laptop'));
  db.close();

  key = randomBytes(32);
  desktop.link.start();
  window = await desktop.window();
  expect(await window.call('repair.state')).toMatchObject({
    problem: { code: 'device_key_unavailable', keyLost: true },
  });
  await window.call('repair.openWithNewKey');
  await expect.poll(() => desktop.children.length).toBe(3);
  window = await desktop.window();
  const names = (list: { name?: string; title?: string }[]) => list.map(({ name, title }) => name ?? title);
  expect(names(await window.call('agents.list'))).toEqual(names(agents));
  expect(names(await window.call('chats.list'))).toEqual(expect.arrayContaining(names(chats)));
  const todos = (await window.call('todos.list')).filter(({ createdBy }) => createdBy === 'system');
  expect(todos).toMatchObject([{ title: expect.stringMatching(/^Let .* join your other PCs again$/) }]);
  expect(todos[0]!.notes).toContain('- Shop');
  expect(todos[0]!.notes).not.toContain('horse');
});

async function useTool(window: RuntimeClient, tool: string, args: object): Promise<void> {
  const chat = (await window.call('chats.list')).find(({ settings }) => settings.direct);
  await window.call('messages.send', {
    conversationId: chat!.id,
    body: `[[tool:${tool} ${JSON.stringify(args)}]]`,
  });
}

/** With a good copy of its data from before an update. */
function damagedCompany(): string {
  const data = tempFolder();
  const live = databaseFile({ data });
  databaseAt(currentSchema, live).close();
  mkdirSync(copiesDir(data), { recursive: true });
  copyFileSync(live, copyFiles(data, '0.9.0').data);
  writeCopyManifest(data, { id: '0.9.0', appVersion: '0.9.0', schema: currentSchema, bytes: 1, createdAt: 1 });
  writeFileSync(live, 'no database'.repeat(1000));
  return data;
}

function readRuntimePid(data: string): number {
  return JSON.parse(readFileSync(join(data, 'runtime.json'), 'utf8')).pid;
}

function isRunning(pid = 0): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
