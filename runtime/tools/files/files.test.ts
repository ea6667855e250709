import {
  chmodSync,
  existsSync,
  lstatSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { requestQuestion } from '../../../common/records/security-request.ts';
import type { SplitFacts } from '../../../common/records/split-facts.ts';
import { defaultSecurity } from '../../../common/security/security-settings.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { mainThread } from '../../../common/threads.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { absolutizeLinks, existingPath } from '../../media/absolutize-links.ts';
import { resolveReadablePath } from '../../media/blocks/deliverable-paths.ts';
import { pdfOf, sample } from '../../media/samples.test-support.ts';
import { writeFiles } from '../tools.test-support.ts';
import { resolveInside } from './workspace-paths.ts';

async function workspaceWith(files: Record<string, string | Buffer>) {
  const { services, mara } = await testCompany();
  const call = toolsOf(services, mara);
  const text = async (tool: string, args: JsonObject) => (await call(`files.${tool}`, args)).text;
  return { services, text, workspace: writeFiles(services.paths.workspace, files), home: services.outside.home };
}

test('a long file is read window by window, with no line lost or repeated', async () => {
  const content = Array.from({ length: 30_000 }, (_, n) => `line ${n + 1} ä\n`).join('');
  const { text } = await workspaceWith({
    long: content,
    wide: `${'x'.repeat(29_999)}y\nz`,
    bytes: Buffer.from([1, 0, 2]),
  });
  let read = '';
  for (let fromLine = 1; fromLine; ) {
    const window = await text('read', { path: 'long', fromLine });
    read += window.replace(/\n\[lines .*\]$/, '');
    fromLine = Number(/fromLine (\d+)/.exec(window)?.[1]);
  }
  expect(read).toBe(content);
  expect(await text('read', { path: 'wide' })).toMatch(
    /x\n\[… 10001 more characters of line 1; I go on with fromLine 1, fromChar 20001\]$/,
  );
  expect(await text('read', { path: 'wide', fromLine: 1, fromChar: 20_001 })).toMatch(
    /^x{9999}y\nz\n\[lines 1–2 of 2\]$/,
  );
  expect(await text('read', { path: 'wide', maxBytes: 5 })).toBe(
    'xxxxx\n[… line 1 goes on; I go on with fromLine 1, fromChar 6]',
  );
  expect(await text('read', { path: 'bytes' })).toContain('not a text file');
  expect(await text('read', { path: '/dev/zero' })).toContain('not a regular file');
  expect(await text('read', { path: 'gone' })).toMatch(/^No file or folder at gone/);
});

test('a text of many megabytes is read on at any line', async () => {
  const { services, text, workspace } = await workspaceWith({});
  const line = (n: number) => `${n} ${'ä'.repeat(40)}\n`;
  const value = 'correct-horse-battery-1';
  await services.secrets.save({ id: 'shop', label: 'Shop', kind: 'password', value });
  const lines = Array.from({ length: 110_000 }, (_, n) => (n === 99_998 ? `${value}\n` : line(n + 1)));
  writeFiles(workspace, { 'long.csv': lines.join('') });
  const window = await text('read', { path: 'long.csv', fromLine: 99_998, lines: 3 });
  expect(window).toMatch(
    /^99998 ä+\n.*secret:.*\n100000 ä+\n\n\[lines 99998–100000 of a file of 9.\d MB; I go on with fromLine 100001\]$/,
  );
  expect(await text('read', { path: 'long.csv', fromLine: 110_000 })).toBe(
    `${line(110_000)}\n[lines 110000–110000 of 110000]`,
  );
  expect(await text('read', { path: 'long.csv', fromLine: 110_002 })).toContain('has only 110000 lines');
});

test('a name is found however its letters are put together, and as written where both are there', async () => {
  const [typed, onDisk] = ['Grün/Bücher.md'.normalize('NFC'), 'Grün/Bücher.md'.normalize('NFD')];
  const { services, text, workspace } = await workspaceWith({ [onDisk]: 'from a Mac' });
  const file = join(workspace, onDisk);
  expect(await text('read', { path: typed })).toBe('from a Mac');
  expect(absolutizeLinks((name) => existingPath(workspace, name), `[it](${typed})`)).toBe(`[it](${file})`);
  expect(await resolveReadablePath(services.paths, typed)).toMatchObject({ absolute: file });
  await text('write', { path: typed, content: 'mine' });
  expect([readdirSync(workspace).filter((name) => name.startsWith('G')), readFileSync(file, 'utf8')]).toEqual([
    ['Grün'.normalize('NFD')],
    'mine',
  ]);
  writeFiles(workspace, { [typed]: 'typed' });
  expect([await text('read', { path: typed }), await text('read', { path: onDisk })]).toEqual(['typed', 'mine']);
  await text('delete', { path: join(workspace, 'Grün'.normalize('NFD'), 'Bücher.md'.normalize('NFC')) });
  expect(existsSync(file)).toBe(false);
});

test('whoever is asked about a file reads what would be lost, and all of its name', async () => {
  const { services, text, home } = await workspaceWith({});
  writeFiles(home, { 'report.md': 'old\n'.repeat(340), 'photos/a.jpg': 'x' });
  services.settings.update({ security: { mode: 'secure' } });
  const asked = async (tool: string, args: JsonObject) => {
    const step = text(tool, args);
    await expect.poll(() => services.security.requests()).toHaveLength(1);
    const [request] = services.security.requests();
    services.security.answer(request!.id, 'decline');
    await step;
    return `${requestQuestion(request!)}\n${request!.text}`;
  };
  const long = join(home, 'harmless/'.repeat(40), '.bashrc');
  expect([
    await asked('write', { path: join(home, 'report.md'), content: 'new' }),
    await asked('delete', { path: join(home, 'photos') }),
    await asked('write', { path: long, content: 'new' }),
  ]).toEqual([
    expect.stringContaining(`wants to replace for good what ${join(home, 'report.md')} holds (340 lines, `),
    expect.stringMatching(/wants to delete for good .*photos\n.*1 files in 1 folders/),
    expect.stringContaining(`${long}\n\nnew`),
  ]);
});

test("a path from the person's home leads there, and is asked about as such", async () => {
  const { services, text, workspace, home } = await workspaceWith({});
  const path = '~/Letters/Ben.txt';
  await text('write', { path, content: 'Dear Ben' });
  expect(readFileSync(join(home, 'Letters', 'Ben.txt'), 'utf8')).toBe('Dear Ben');
  expect(readdirSync(workspace)).not.toContain('~');
  services.settings.update({ security: { mode: 'secure' } });
  const read = text('read', { path });
  await expect.poll(() => services.security.requests()[0]?.place?.value).toBe(join(home, 'Letters'));
  services.security.answer(services.security.requests()[0]?.id ?? '', 'once');
  expect(await read).toContain('Dear Ben');
});

test('a stored file is read when its bytes lie on another PC, whose path for it leads to the one here', async () => {
  const { services, text } = await workspaceWith({});
  const { id } = await services.files.put(Buffer.from('Rent: 900'), 'lease.txt', 'text/plain');
  const path = services.files.path(id);
  rmSync(path);
  expect(await text('read', { path })).toContain('The content of lease.txt is not on this PC');
  vi.spyOn(services.files, 'local').mockImplementation(async () => {
    writeFileSync(path, 'Rent: 900');
    return path;
  });
  expect(await text('read', { path })).toBe('Rent: 900');
  expect(await text('read', { path: join('/other/pc/blobs', id) })).toContain(`is at ${path}`);
});

test('no cut and no search gives away a piece of a secret', async () => {
  const { services, text } = await workspaceWith({ env: 'KEY=correct-horse-battery' });
  await services.secrets.save({ id: 'k', label: 'K', kind: 'password', value: 'correct-horse-battery' });
  expect(await text('read', { path: 'env', maxBytes: 15 })).not.toContain('correct');
  expect(await text('search', { query: 'KEY=corr', content: true })).toMatch(/^Nothing found/);
});

test('a PDF and a Word document of the workspace read as text, page by page and masked', async () => {
  const pages = Array.from({ length: 400 }, (_, n) => `page ${n + 1} ${'x'.repeat(90)}`);
  const { services, text } = await workspaceWith({
    'lease.pdf': pdfOf(['The rent is due on the 3rd', 'Door code correct-horse-battery']),
    'manual.pdf': pdfOf(pages),
    'scan.pdf': pdfOf(['']),
    'letter.docx': sample('letter.docx'),
    'locked.pdf': sample('locked.pdf'),
  });
  await services.secrets.save({ id: 'k', label: 'K', kind: 'password', value: 'correct-horse-battery' });
  expect(await text('read', { path: 'lease.pdf' })).toBe('The rent is due on the 3rd\nDoor code secret://k');
  expect(await text('read', { path: 'manual.pdf' })).toMatch(/\[lines 1–\d+ of 400; I go on with fromLine \d+\]$/);
  expect(await text('read', { path: 'manual.pdf', fromLine: 400 })).toMatch(/^page 400 /);
  expect(await text('read', { path: 'scan.pdf' })).toContain('only pictures of its pages');
  expect(await text('read', { path: 'letter.docx' })).toContain('The rent is 900 €.');
  expect(await text('read', { path: 'locked.pdf' })).toContain('locked with a password');
  const attached = await services.files.put(sample('locked.pdf'), 'locked.pdf');
  await expect(services.files.text(attached.id)).rejects.toThrow('Unlock this PDF before attaching it.');
});

test('a window deep in a long file is masked, and its lines keep their numbers beside a key of many lines', async () => {
  const key = ['-----BEGIN PRIVATE KEY-----', ...Array(20).fill('QUJD'.repeat(16)), '-----END PRIVATE KEY-----'];
  const line = (n: number) => `${n} KEY=correct-horse-battery ${'x'.repeat(60)}`;
  const plain = Array.from({ length: 20_000 }, (_, n) => line(n + 1));
  const { services, text } = await workspaceWith({
    plain: plain.join('\n'),
    keyed: plain.toSpliced(9000, 0, ...key).join('\n'),
  });
  await services.secrets.save({ id: 'k', label: 'K', kind: 'password', value: 'correct-horse-battery' });
  const first = async (path: string, fromLine: number) => (await text('read', { path, fromLine })).split(' x')[0];
  expect(await first('plain', 10_000)).toBe('10000 KEY=secret://k');
  expect(await first('plain', 20_000)).toBe('20000 KEY=secret://k');
  expect(await text('read', { path: 'plain', fromLine: 20_001 })).toContain('has only 20000 lines');
  expect(await first('keyed', 10_001)).toBe('10000 KEY=secret://k');
});

test('files are written, listed and found, in the workspace first', async () => {
  const { text, home } = await workspaceWith({ 'node_modules/plan.md': '' });
  writeFiles(home, { 'Documents/Plan B.md': '', '.ssh/plan.md': '' });
  await text('write', { path: 'notes/plan.md', content: 'One\n' });
  await text('write', { path: 'notes/plan.md', content: btoa('Two\n'), append: true, base64: true });
  expect(await text('list', { path: 'notes' })).toMatch(/\(1 entry\)\nplan.md \(8 B, \d{4}-\d\d-\d\d \d\d:\d\d\)$/);
  for (const query of ['plan', '*.MD'])
    expect(await text('search', { query })).toBe(`notes/plan.md\n${home}/Documents/Plan B.md`);
  expect(await text('search', { query: 'two', content: true, path: 'notes/plan.md' })).toBe('notes/plan.md:2: Two');
  expect(await text('search', { query: 'One\ntwo', content: true, path: 'notes' })).toBe('notes/plan.md:1: One');
  await text('write', { path: 'notes/long.log', content: 'Two\n'.repeat(mebibyte / 4 + 1) });
  expect(await text('search', { query: 'two', content: true, path: 'notes/long.log' })).toMatch(/Left out: 1 file of/);
});

test('a search that finds nothing in Secure mode says how the person is asked for more', async () => {
  const { services, text, home } = await workspaceWith({});
  services.settings.update({ security: defaultSecurity('secure') });
  writeFiles(home, { 'Documents/Lease.md': '' });
  expect(await text('search', { query: 'lease' })).toContain(
    `such as ${home}/Documents, I give its path: the app then asks`,
  );
});

test('Markdown for a .pdf is printed by the host, or not written at all', async () => {
  const { services, text, workspace } = await workspaceWith({});
  const args = { path: 'a&b.pdf', content: '# Sums' };
  expect(await text('write', args)).toMatch(/^No PDF was written/);
  Object.assign(services.host, { printPdf: async (page: string) => Buffer.from(`/Type /Pages /Type /Page ${page}`) });
  expect(await text('write', args)).toContain(', 1 page)');
  expect(readFileSync(join(workspace, args.path), 'utf8')).toMatch(/<title>a&amp;b<\/title>.*<h1>Sums<\/h1>/s);
});

test('a PDF has the pictures that its agent may read, and the answer names all others', async () => {
  const { services, text, home } = await workspaceWith({
    'letters/logo.png': sample('picture.png'),
    'my sign.jpg': sample('picture.jpg'),
    'notes.png': 'no picture',
    'huge.png': Buffer.concat([sample('picture.png'), Buffer.alloc(16 * mebibyte)]),
  });
  writeFiles(home, { 'Scans/stamp.gif': sample('picture.gif') });
  const print = vi.fn(async (_: string) => Buffer.from('%PDF-'));
  Object.assign(services.host, { printPdf: print });
  symlinkSync(join(services.paths.data, 'ostrel.db'), join(services.paths.workspace, 'held.png'));
  const others = ['gone.png', 'notes.png', 'huge.png', 'held.png', 'https://example.org/a.png'];
  const plan = '<object data="logo.svg"></object>';
  const content = `![](logo.png) ![](<my sign.jpg>) ${others.map((path) => `![](${path})`).join(' ')} ${plan}`;
  const answer = await text('write', { path: 'letters/letter.pdf', content });
  const data = (name: string, mime: string) => `data:${mime};base64,${sample(name).toString('base64')}`;
  expect(print.mock.calls[0]?.[0].match(/data:[^"]*/g)).toEqual([
    data('picture.png', 'image/png'),
    data('picture.jpg', 'image/jpeg'),
  ]);
  expect(answer).toMatch(
    /^Wrote letters\/letter.pdf .* NOT in the PDF: gone.png \(no file at letters\/gone.png or gone.png\); notes.png \(text\/plain is no .*; huge.png \(too large .*; held.png \(.*database.*; https:\/\/example.org\/a.png \(not a file of this PC: .*; logo.svg \(pictures are printed from <img>\)/,
  );

  services.settings.update({ security: { mode: 'secure' } });
  const written = text('write', { path: 'stamped.pdf', content: `<html><img src="~/Scans/stamp.gif"></html>` });
  await expect.poll(() => services.security.requests()[0]?.place?.value).toBe(join(home, 'Scans'));
  expect(print).toHaveBeenCalledTimes(1);
  services.security.answer(services.security.requests()[0]?.id ?? '', 'once');
  expect(await written).toMatch(/^Wrote stamped.pdf \([^)]*\)\.\n/);
  expect(print.mock.calls[1]?.[0]).toContain(data('picture.gif', 'image/gif'));
});

test('text does not get an Office ending, which no program would open', async () => {
  const { text, workspace } = await workspaceWith({});
  expect(await text('write', { path: 'Report.DOCX', content: '# Sums' })).toMatch(/^Nothing was written/);
  expect(existsSync(join(workspace, 'Report.DOCX'))).toBe(false);
  const bytes = { path: 'real.docx', content: btoa('PK'), base64: true };
  expect(await text('write', bytes)).toMatch(/^Wrote real.docx/);
});

test('files.delete takes exact paths, links as links, and no data', async () => {
  const kilobyte = 'x'.repeat(1024);
  const { services, text, workspace, home } = await workspaceWith({
    'old/sub/a': kilobyte,
    'old/sub/b': kilobyte,
    'copy/Local State': '',
  });
  writeFiles(home, { 'kept/a': '', '.config/google-chrome/x': '' });
  const at = (name: string) => join(workspace, name);
  for (const link of ['link', 'old/link']) symlinkSync(join(home, 'kept'), at(link));
  const cases: [string, JsonObject, string][] = [
    [`${at('old')} `, {}, 'REFUSED the path starts or ends with a space'],
    [at('*'), {}, 'REFUSED a wildcard'],
    [at('none'), {}, 'REFUSED it does not exist'],
    [workspace, {}, "REFUSED .* is this company's workspace itself"],
    [join(services.paths.data, 'ostrel.db'), { dataCopy: true }, "REFUSED .* lies inside this company's data folder"],
    [join(home, '.config'), {}, "REFUSED .* holds the person's Chrome profile data"],
    [at('link/a'), {}, 'REFUSED the way to it passes the link'],
    [at('copy'), {}, 'REFUSED it holds a data folder: .*call again with dataCopy: true'],
    [at('copy'), { dataCopy: true }, 'DELETED 1 files in 1 folders, 0 KB, holds a data copy'],
    [at('old'), { dryRun: true }, 'WOULD DELETE 2 files in 2 folders, 2 KB, 1 links removed as links$'],
    [at('old'), { paths: [at('old/sub')] }, 'DELETED 2 files.*\\nDELETED .*/sub – with /'],
    [at('link'), {}, 'DELETED the link alone'],
  ];
  for (const [path, more, line] of cases) {
    expect((await text('delete', { path, ...more })).replace(`${path} – `, '')).toMatch(new RegExp(`^${line}`));
  }
  expect([at('old'), join(home, 'kept/a')].map(existsSync)).toEqual([false, true]);
});

test('resolveInside lets nothing out, and takes a name that only begins with two dots', async () => {
  const { workspace, home } = await workspaceWith({});
  symlinkSync(home, join(workspace, 'out'));
  symlinkSync(join(home, 'none'), join(workspace, 'broken'));
  expect(resolveInside(workspace, '..x/new')).toBe(join(workspace, '..x/new'));
  for (const path of ['../x', 'out/x'])
    expect(() => resolveInside(workspace, path)).toThrow('Path is outside the folder.');
  expect(() => resolveInside(workspace, 'broken')).toThrow('cannot be checked');
});

test('leave to list a folder is none to search all below it, and its hidden files stay closed then too', async () => {
  const { services, text } = await workspaceWith({});
  const password = 'password: plain-as-day';
  const home = writeFiles(tempFolder(), { 'plan.txt': password, '.netrc': password, 'Taxes/2025.txt': password });
  services.settings.update({ security: { mode: 'secure' } });
  const allowed = async (name: string, args: JsonObject) => {
    const answer = text(name, { path: home, ...args });
    const { id } = await vi.waitUntil(() => services.security.requests()[0]);
    services.security.answer(id, 'once');
    return answer;
  };
  await allowed('list', {});
  const found = await allowed('search', { query: 'password', content: true });
  expect(found).toContain('2025.txt');
  expect(found).not.toContain('.netrc');
});

test('an agent writes over no text that somebody saved after it had looked', async () => {
  const { services, text, workspace, home } = await workspaceWith({ plan: 'Draft', old: 'Ours' });
  const [plan, letter] = [join(workspace, 'plan'), join(home, 'letter.txt')];
  const write = (path: string, content: string) => text('write', { path, content });
  expect(await write('old', 'Mine')).toContain('holds something that I have not read, so nothing was written');
  await text('read', { path: plan });
  writeFileSync(plan, 'Draft, and what Ann added');
  expect(await write('plan', 'Final')).toContain('was changed since I last read or wrote it');
  await text('read', { path: 'plan' });
  expect(await write('plan', 'Final, with what Ann added')).toContain('Wrote');
  expect(await write('plan', 'Final')).toContain('Wrote');
  expect([plan, join(workspace, 'old')].map((path) => readFileSync(path, 'utf8'))).toEqual(['Final', 'Ours']);

  // Also while the step waits for the person's yes.
  await write(letter, 'Dear Ben');
  services.settings.update({ security: { mode: 'secure' } });
  const waits = write(letter, 'Dear Kim');
  await expect.poll(() => services.security.requests()).toHaveLength(1);
  writeFileSync(letter, 'Dear Ben, how are you?');
  services.security.answer(services.security.requests()[0]?.id ?? '', 'once');
  expect(await waits).toContain('was changed since');
  expect(readFileSync(letter, 'utf8')).toBe('Dear Ben, how are you?');
});

test('a file that the person renamed, moved or deleted does not come back with the next write', async () => {
  const { services, text, workspace } = await workspaceWith({ 'plans/draft.md': 'Plan', 'old/a.md': 'A', 'b.md': 'B' });
  const at = (path: string) => join(workspace, path);
  for (const path of ['plans/draft.md', 'old/a.md', 'b.md']) await text('read', { path });
  renameSync(at('plans/draft.md'), at('plans/final.md'));
  writeFileSync(at('plans/final.md'), 'Plan, and what Ann added');
  renameSync(at('old'), at('archive'));
  rmSync(at('b.md'));
  const append = true;
  for (const [path, now] of [
    ['plans/draft.md', 'It is plans/final.md now'],
    ['old/a.md', 'It is archive/a.md now'],
    ['b.md', 'It was renamed, moved or deleted'],
  ] as const) {
    expect(await text('write', { path, content: 'More', append })).toContain(`not there any more. ${now}`);
    expect(existsSync(at(path))).toBe(false);
  }
  // Once it knows, and where it removed them itself.
  expect(await text('write', { path: 'b.md', content: 'New' })).toContain('Wrote');
  await text('delete', { path: at('b.md') });
  expect(await text('write', { path: 'b.md', content: 'New' })).toContain('Wrote');
  await toolsOf(services, services.agents.list()[0]!.id)('shell.exec', { command: 'rm b.md' });
  expect(await text('write', { path: 'b.md', content: 'New' })).toContain('Wrote');
});

test.each(['plans/costs.md', 'plans/more/costs.md'])('nor does its folder, by writing %s', async (path) => {
  const { text, workspace } = await workspaceWith({ 'plans/draft.md': 'Plan' });
  await text('read', { path: 'plans/draft.md' });
  renameSync(join(workspace, 'plans'), join(workspace, 'archive'));
  expect(await text('write', { path, content: 'Tea' })).toContain('not there any more');
  expect(existsSync(join(workspace, 'plans'))).toBe(false);
});

test("what went by the agent's own script holds up no write", async () => {
  const { services, text } = await workspaceWith({ 'out/a.md': 'A', 'clean.sh': 'rm -r out' });
  await text('read', { path: 'out/a.md' });
  await toolsOf(services, services.agents.list()[0]!.id)('shell.exec', { command: 'sh clean.sh' });
  expect(await text('write', { path: 'out/b.md', content: 'B' })).toContain('Wrote');
});

test('a command that writes thousands of files has the agent forget none that it read', async () => {
  const many = Object.fromEntries(Array.from({ length: 5100 }, (_, at) => [`many/${at}`, '']));
  const { services, text } = await workspaceWith({ 'a.md': 'A', 'copies/0': '', ...many });
  await text('read', { path: 'a.md' });
  await toolsOf(services, services.agents.list()[0]!.id)('shell.exec', { command: 'cp many/* copies/' });
  expect(await text('write', { path: 'a.md', content: 'B' })).toContain('Wrote');
});

test('one yes opens a folder, and covers of its unread files the one that was shown', async () => {
  const { services, mara } = await testCompany();
  services.settings.update({ security: { mode: 'secure' } });
  const home = tempFolder();
  const paths = ['a.md', 'b.md', 'c.md'].map((name) => join(home, name));
  for (const path of paths) writeFileSync(path, 'Mine');
  const call = toolsOf(services, mara);
  const write = (path: string) => call('files.write', { path, content: 'New' });
  const atOnce = paths.slice(0, 2).map(write);
  await expect.poll(() => services.security.requests()).toHaveLength(1);
  services.security.answer(services.security.requests()[0]?.id ?? '', 'once');
  await Promise.all(atOnce);
  expect((await write(paths[2]!)).text).toContain('holds something that I have not read');
  expect(paths.map((path) => readFileSync(path, 'utf8'))).toEqual(['New', 'Mine', 'Mine']);
});

test('nor over what it wrote itself in a part of its work, whose context it has not read', async () => {
  const { services, mara } = await testCompany();
  const main = toolsOf(services, mara);
  const part = (splitId: string) =>
    toolsOf(services, mara, { split: { splitId, parentThread: mainThread } as Partial<SplitFacts> as SplitFacts });
  const [first, second] = [part('s1'), part('s2')];
  const write = async (call: typeof main, content: string) =>
    (await call('files.write', { path: 'plan', content })).isError ? 'refused' : 'written';
  // A part begins with what its origin has read.
  expect([await write(main, 'Plan'), await write(first, 'Plan, with prices')]).toEqual(['written', 'written']);
  expect([await write(second, 'Plan, with dates'), await write(main, 'Plan 2')]).toEqual(['refused', 'refused']);
  await second('files.read', { path: 'plan' });
  expect(await write(second, 'Plan, with prices and dates')).toBe('written');
});

test('an agent that writes a file back leaves its secrets, rights, encoding and line ends as they were', async () => {
  const env = '\uFEFFPORT=80\r\nPASS=correct-horse-battery\r\n';
  const { services, text, workspace } = await workspaceWith({
    env,
    wide: Buffer.from(`\uFEFFa\n`, 'utf16le'),
    old: Buffer.from('Müller\n', 'latin1'),
    chinese: Buffer.from('d0d5c3fb3bb3c7cad00ad5c5ceb03bc9cfbaa30a', 'hex'),
  });
  await services.secrets.save({ id: 'k', label: 'K', kind: 'password', value: 'correct-horse-battery' });
  const file = (name: string) => join(workspace, name);
  chmodSync(file('env'), 0o750);
  symlinkSync(file('env'), file('link'));
  const edit = async (path: string, from: string, to: string) => {
    const content = (await text('read', { path })).replaceAll('\r', '');
    expect(content).toContain(from);
    return text('write', { path, content: content.replace(from, to) });
  };

  expect(await edit('link', '80', '81')).toContain('The values that I see masked stay in it.');
  expect(readFileSync(file('env'), 'utf8')).toBe(env.replace('80', '81'));
  expect(lstatSync(file('link')).isSymbolicLink() && statSync(file('env')).mode & 0o777).toBe(0o750);
  expect(await edit('env', 'PASS=', 'PASSWORD=')).toMatch(/^Nothing was written: line 2 .* secret:\/\/k /);
  expect(await text('write', { path: 'copy', content: 'PASS=secret://k' })).toContain('stands in it as these words');
  expect(readFileSync(file('copy'), 'utf8')).toBe('PASS=secret://k');

  await edit('wide', 'a', 'ä');
  expect(readFileSync(file('wide'), 'utf16le')).toBe('\uFEFFä\n');
  await edit('old', 'Müller', 'Müller & Söhne');
  expect(readFileSync(file('old'), 'latin1')).toBe('Müller & Söhne\n');
  await edit('chinese', '张伟', '李娜');
  expect(readFileSync(file('chinese'), 'hex')).toBe('d0d5c3fb3bb3c7cad00ac0eec4c83bc9cfbaa30a');
  expect(await edit('old', 'Müller', '→')).toContain('has no "→"');
});
