import { mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { saveDownload, settle } from './save-download.ts';

test('a download stays in its folder under a name that shows its ending, and follows no link', async () => {
  const data = mkdtempSync(join(tmpdir(), 'downloads-'));
  onTestFinished(() => rmSync(data, { recursive: true }));
  const [workspace, outside] = [join(data, 'workspace'), join(data, 'outside')];
  mkdirSync(join(workspace, 'downloads'), { recursive: true });
  mkdirSync(outside);
  symlinkSync(outside, join(workspace, 'downloads', 'linked'));
  const quiet = () => {};
  const log = { debug: quiet, info: quiet, warn: quiet, error: quiet };
  const save = (agentId: string, name: string) => {
    const download = { suggestedFilename: () => name, saveAs: async (path: string) => writeFileSync(path, 'x') };
    return saveDownload(download, { workspace, agentId, now: 36, log });
  };
  expect(await save('a', '../../in\u202efdp.desktop')).toBe(join('downloads', 'a', '10-.._.._in_fdp.desktop'));
  expect(await save('a', `${'ü'.repeat(300)}.pdf`)).toMatch(/ü\.pdf$/);
  expect(await save('linked', 'x.desktop')).toBeUndefined();
  expect(readdirSync(outside)).toEqual([]);
});

test('a download that fills the disk is stopped, and leaves nothing behind', async () => {
  const deleted = vi.fn(async () => {});
  let stop = (_: Error) => {};
  const download = {
    suggestedFilename: () => 'endless.iso',
    saveAs: async () => {},
    path: () => new Promise<string>((_, reject) => (stop = reject)),
    cancel: async () => stop(new Error('canceled')),
    delete: deleted,
  };
  await expect(settle(download, '/nowhere', () => false)).rejects.toThrow('canceled');
  expect(deleted).toHaveBeenCalledOnce();
});
