import { randomBytes } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import fs from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { sha256Hex } from '../../../machine/encodings.ts';
import { withPhoneApp } from '../phone-use.test-support.ts';

const piece = 384 * 1024;
const sha = (data: Buffer) => sha256Hex(data);

/** The file service of a phone that holds `held`, and is gone after every few pieces when `cutAfter` says so. */
async function withFiles(held = randomBytes(5 * piece + 77)) {
  const work = await withPhoneApp({ mode: 'trust' });
  const { phone, services } = work;
  const files = { held, cutAfter: Infinity, kept: new Map<string, Buffer>(), closings: [] as string[] };
  let [pieces, key, got] = [0, '', Buffer.alloc(0) as Buffer];
  const chunk = ({ offset, data }: { offset: number; data?: string }) => {
    if (++pieces > files.cutAfter) {
      throw { code: 'unavailable', message: 'The link dropped.' };
    }
    if (data !== undefined) {
      got = Buffer.concat([got.subarray(0, offset), Buffer.from(data, 'base64')]);
      files.kept.set(key, got);
      return { offset: got.length };
    }
    const part = files.held.subarray(offset, offset + piece);
    return { offset: offset + part.length, data: part.toString('base64') };
  };
  phone.answers.files = (step: { action: string; offset: number; size: number; resume: string; data?: string }) => {
    if (step.action !== 'chunk') pieces = 0;
    switch (step.action) {
      case 'pull':
        return { size: files.held.length, offset: step.offset };
      case 'push':
        key = step.resume;
        got = files.kept.get(key) ?? Buffer.alloc(0);
        return { size: step.size, offset: got.length };
      case 'chunk':
        return chunk(step);
      case 'finish': {
        const whole = key ? got : files.held;
        return { bytes: whole.length, sha256: sha(whole) };
      }
      case 'list':
        return { entries: [{ name: 'DCIM', size: 0, modified: 1, isDir: true }], next: null };
      default:
        files.closings.push(step.action);
        return {};
    }
  };
  const local = (name: string) => join(services.paths.workspace, name);
  const copy = (action: 'pull' | 'push', name: string) =>
    work.call('phone.files', { action, path: `DCIM/${name}`, local: name });
  return { ...work, files, local, copy };
}

test('a copy that is cut again and again arrives whole, each way', async () => {
  const { call, files, local, copy } = await withFiles();
  expect((await call('phone.files', { action: 'list', path: '.' })).text).toContain('"name":"DCIM"');
  writeFileSync(local('out.bin'), files.held);
  files.cutAfter = 2;
  for (const [action, name] of [
    ['pull', 'in.bin'],
    ['push', 'out.bin'],
  ] as const) {
    expect((await copy(action, name)).text).toMatch(/^Copy stopped at 0\.8 of 1\.9 MiB\. The link dropped\./);
    expect(existsSync(local('in.bin'))).toBe(action === 'push');
    expect((await copy(action, name)).text).toContain('Copy stopped at 1.5 of 1.9 MiB.');
    expect((await copy(action, name)).text).toContain(`"sha256":"${sha(files.held)}"`);
  }
  expect(readFileSync(local('in.bin')).equals(files.held)).toBe(true);
  expect([...files.kept.values()].map((data) => data.equals(files.held))).toEqual([true]);
  expect(files.closings).toEqual(['pause', 'pause', 'pause', 'pause']);
  expect((await copy('pull', 'in.bin')).text).toContain('already exists');
  expect(readdirSync(local('.')).sort()).toEqual(['in.bin', 'out.bin']);
});

test('a copy of a file that was cut short on the phone meanwhile begins anew', async () => {
  const { files, local, copy } = await withFiles();
  files.cutAfter = 2;
  await copy('pull', 'in.bin');
  files.held = Buffer.from('short');
  expect((await copy('pull', 'in.bin')).text).toMatch(/has changed.*begins anew/);
  expect((await copy('pull', 'in.bin')).text).toContain('"bytes":5');
  expect(readFileSync(local('in.bin'), 'utf8')).toBe('short');
});

test('a phone that goes away, and another one that links, cost a copy nothing', async () => {
  const { services, attach, call, files, local, copy, phone } = await withFiles();
  const answer = phone.answers.files as (step: { action: string; offset: number }) => object;
  const asked: string[] = [];
  services.bus.on('phoneUse.request', ({ deviceId }) => void asked.push(deviceId));
  const other = () => attach({ deviceId: 'dev_other' });
  phone.answers.files = (step: { action: string; offset: number }) => {
    if (step.action === 'chunk' && step.offset === piece) other();
    if (step.action === 'chunk' && step.offset === 2 * piece) attach({ on: false });
    return answer(step);
  };
  expect((await copy('pull', 'in.bin')).text).toMatch(/^Copy stopped at 1\.1 of 1\.9 MiB\..* Run the same copy again/);
  attach();
  expect((await copy('pull', 'in.bin')).text).toContain('pass serial');
  phone.answers.files = answer;
  const named = await call('phone.files', { action: 'pull', path: 'DCIM/in.bin', local: 'in.bin', serial: 'dev_p' });
  expect(named.text).toContain(`"sha256":"${sha(files.held)}"`);
  expect(new Set(asked)).toEqual(new Set(['dev_p']));
  expect(readFileSync(local('in.bin')).equals(files.held)).toBe(true);
});

test('several phones get the same file at once, and each place on one of them a single copy', async () => {
  const { services, attach, call, files, local, phone } = await withFiles(randomBytes(100));
  attach({ deviceId: 'dev_other' });
  writeFileSync(local('out.bin'), files.held);
  const push = (serial: string) =>
    call('phone.files', { action: 'push', path: 'DCIM/out.bin', local: 'out.bin', serial });
  const answer = phone.answers.files as (step: object) => object;
  let letGo = () => {};
  const held = new Promise<void>((resolve) => {
    letGo = resolve;
  });
  const begun = new Set<string>();
  const bothBegan = new Promise<void>((resolve) => {
    services.bus.on('phoneUse.request', ({ deviceId }) => begun.add(deviceId).size === 2 && resolve());
  });
  phone.answers.files = (step: object) => held.then(() => answer(step));
  const copies = ['dev_p', 'dev_other'].map(push);
  await bothBegan;
  expect((await push('dev_p')).text).toBe('A copy to this place on the phone is still running.');
  letGo();
  for (const { text } of await Promise.all(copies)) expect(text).toContain('"bytes":100');
});

test('a copy arrives on a memory card, which knows no links', async () => {
  const { files, local, copy } = await withFiles(Buffer.alloc(0));
  const link = vi.spyOn(fs, 'link').mockRejectedValue(Object.assign(new Error('EPERM'), { code: 'EPERM' }));
  expect((await copy('pull', 'card.bin')).text).toContain('"bytes":0');
  link.mockRestore();
  expect([readFileSync(local('card.bin')).length, files.closings]).toEqual([0, []]);
});

test('a damaged copy, and one that leads out of the workspace, leave nothing behind', async () => {
  const { call, phone, files, local, copy } = await withFiles();
  const answer = phone.answers.files as (step: { action: string }) => object;
  phone.answers.files = (step: { action: string }) =>
    step.action === 'finish' ? { bytes: files.held.length, sha256: sha(Buffer.of(1)) } : answer(step);
  expect((await copy('pull', 'in.bin')).text).toContain('SHA-256 did not match');
  phone.answers.files = (step: { action: string }) =>
    step.action === 'chunk' ? { offset: 5, data: 'AAAA' } : answer(step);
  expect((await copy('pull', 'in.bin')).text).toContain('Unexpected file response');
  expect(files.closings).toEqual(['abort', 'abort']);
  const outside = await call('phone.files', { action: 'pull', path: 'a', local: '../a' });
  expect(outside.text).toContain('outside the folder');
  expect(readdirSync(local('.'))).toEqual([]);
});
