import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { speechModelDir, speechModelPartPath, speechModelsDir } from '../../../../machine/files/speech-model-places.ts';
import { emptyMachine } from '../../../../tests/support/empty-machine.ts';
import { ManualClock } from '../../../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../../../tests/support/manual-timers.ts';
import type { SitePage } from '../../../../tests/support/stand-in-site.ts';
import { standInSite } from '../../../../tests/support/stand-in-site.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { testServices } from '../../../../tests/support/test-services.ts';
import type { InstallOptions } from './install-options.ts';
import { installSpeechModel } from './install-speech-model.ts';
import type { InstallableModel } from './installed-model.ts';
import { isSpeechModelInstalled } from './installed-model.ts';
import { discardIfDamaged } from './model-damage.ts';

const content = Buffer.from('0123456789'.repeat(100));

async function installing(bytes = content, folder?: string) {
  const site = await standInSite({ '/m': bytes });
  const [dataDir, clock] = [tempFolder(), new ManualClock()];
  const format = folder ? ({ format: 'tar.bz2', folder } as const) : ({ format: 'file' } as const);
  const download = {
    site: 'speechModels',
    path: 'm',
    sha256: sha256Hex(bytes),
    bytes: bytes.length,
    ...format,
  } as const;
  const model: InstallableModel = { id: 'm', label: 'M', files: ['tokens.txt'], sizeMb: 1, download };
  const outside = emptyMachine(tempFolder(), { TAMSEL_SPEECH_MODELS: site.url });
  mkdirSync(speechModelsDir(dataDir), { recursive: true });
  return {
    site,
    dataDir,
    model,
    part: speechModelPartPath(dataDir, model),
    install: (more: Partial<InstallOptions> = {}) => installSpeechModel(model, { dataDir, outside, clock, ...more }),
    left: () => readdirSync(speechModelsDir(dataDir)),
  };
}

const resumed: SitePage = (response, { headers }) =>
  headers.range === 'bytes=400-' ? response.writeHead(206).end(content.subarray(400)) : response.writeHead(500).end();

test.each<[string, Buffer, SitePage, number]>([
  ['goes on where it stopped', content.subarray(0, 400), resumed, 1],
  ['starts again when the server sends everything', Buffer.from('junk'), content, 1],
  [
    'starts again when the range is refused',
    Buffer.from('junk'),
    (to, { headers }) => to.writeHead(headers.range ? 416 : 200).end(content),
    2,
  ],
  ['drops a part that is too large', Buffer.alloc(1001), content, 1],
  ['only checks a whole part', content, 'unused', 0],
])('a download %s', async (_, have, page, requests) => {
  const { site, part, install, dataDir, model, left } = await installing();
  writeFileSync(part, have);
  site.pages['/m'] = page;
  await Promise.all([install(), install()]);
  await install();
  expect(readFileSync(join(speechModelDir(dataDir, model), 'tokens.txt'))).toEqual(content);
  expect([left(), site.requests.length]).toEqual([['m'], requests]);
  expect(isSpeechModelInstalled(dataDir, { ...model, download: { ...model.download, sha256: 'newer' } })).toBe(false);
});

test.each<[string, SitePage, string[]]>([
  ['was damaged (its checksum does not match)', Buffer.alloc(1000), []],
  ['is larger than expected', (to) => void to.write(Buffer.alloc(5000)), []],
  ['stopped before it finished', content.subarray(0, 400), ['.m.part']],
  ['Could not download M', (to) => void to.write('0123', () => to.destroy()), ['.m.part']],
  ['answered 503 for M', (to) => void to.writeHead(503).end(), ['.m.part']],
])('a download fails: %s', async (text, page, kept) => {
  const { site, part, install, left } = await installing();
  writeFileSync(part, '01');
  site.pages['/m'] = page;
  await expect(install()).rejects.toMatchObject({ code: 'unavailable', message: expect.stringContaining(text) });
  expect(left()).toEqual(kept);
});

test('nothing is written on a full disk, after a redirect to plain HTTP, or by a silent server', async () => {
  const { site, install, left } = await installing();
  await expect(install({ freeBytes: () => 40e6 })).rejects.toThrow('M: it needs about 52 MB, 40 MB are free.');
  const other = await standInSite({ '/m': content });
  site.pages['/m'] = (response) => void response.writeHead(302, { location: `${other.url}/m` }).end();
  await expect(install()).rejects.toThrow('The download of M was redirected away from HTTPS.');
  const timers = new ManualTimers(new ManualClock());
  site.pages['/m'] = () => void timers.pass(60_000);
  await expect(install({ timers })).rejects.toThrow('The download of M stalled.');
  expect(left()).toEqual([]);
});

function archive(fill: (folder: string) => void, ...flags: string[]): Buffer {
  const root = tempFolder();
  mkdirSync(join(root, 'top'));
  fill(join(root, 'top'));
  return execFileSync('tar', ['-cjPf', '-', ...flags, 'top'], { cwd: root, stdio: ['ignore', 'pipe', 'ignore'] });
}

const tokens = (folder: string) => writeFileSync(join(folder, 'tokens.txt'), 'a');

test.each<[string, () => Buffer, string | undefined, string[]]>([
  ['that is whole', () => archive(tokens), undefined, ['m']],
  ['without a file', () => archive(() => {}), 'The download of M is missing tokens.txt.', []],
  [
    'with a link for a file',
    () => archive((top) => symlinkSync('/etc/passwd', join(top, 'tokens.txt'))),
    'is missing',
    [],
  ],
  ['that climbs out', () => archive(tokens, '--transform=s,^top/t,../../t,'), 'could not be unpacked', ['.m.part']],
  ['that is none', () => content, 'M could not be unpacked on this PC.', ['.m.part']],
])('an archive %s', async (_, bytes, failure, kept) => {
  const { install, left, dataDir, model } = await installing(Buffer.from(bytes()), 'top');
  await (failure ? expect(install()).rejects.toThrow(failure) : install());
  expect([left(), isSpeechModelInstalled(dataDir, model)]).toEqual([kept, !failure]);
  expect(existsSync(join(dataDir, 'models', 'tokens.txt'))).toBe(false);
});

test('a model that was damaged after its install is installed anew', async () => {
  const { install, dataDir, model } = await installing(Buffer.from(archive(tokens)), 'top');
  const { paths, log } = await testServices();
  const discard = () => discardIfDamaged({ paths: { ...paths, data: dataDir }, log }, model);
  const file = join(speechModelDir(dataDir, model), 'tokens.txt');
  await install();
  expect(await discard()).toBe(false);
  writeFileSync(file, 'b');
  expect(await discard()).toBe(true);
  await install();
  expect(readFileSync(file, 'utf8')).toBe('a');
});
