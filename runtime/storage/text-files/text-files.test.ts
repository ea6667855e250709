import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { isConflict } from '../../../common/text/normalize-text.ts';
import { moveIntoPlace } from '../../../machine/files/move-into-place.ts';
import { readTextFile, readTextFileAsync } from '../../../machine/files/read-text-file.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { jsonProblem } from './json-problem.ts';
import { OpenFile } from './open-file.ts';
import { openFileProblems } from './open-file-problems.ts';
import { TextDocument } from './text-document.ts';

/** Without those that other tests of this process left behind. */
const problemsOf = (name: string) => openFileProblems.list().filter(({ label }) => label === name);

const limits = { maxBytes: 20, maxChars: 10 };
const textOf = (file: string) => readFileSync(file, 'utf8');

function tempFile(content?: string | Buffer): string {
  const file = join(tempFolder(), 'note.md');
  if (content !== undefined) writeFileSync(file, content);
  return file;
}

describe('reading', () => {
  it.each([
    ['mark, line ends and trailing blanks', '\uFEFFa\r\nb\rc \n\n', { text: 'a\nb\nc' }],
    ['exactly the limit of bytes', 'ä'.repeat(10), { kind: 'ok' }],
    ['one byte more', `${'ä'.repeat(10)} `, { problem: 'too-large' }],
    ['too many characters', 'a'.repeat(11), { problem: 'too-large' }],
    ['a zero byte', 'a\0b', { problem: 'not-text' }],
    ['no file', undefined, { kind: 'missing' }],
  ])('%s', async (_, content, expected) => {
    const file = tempFile(content);
    expect(readTextFile(file, limits)).toMatchObject(expected);
    expect(await readTextFileAsync(file, limits)).toMatchObject(expected);
  });

  it('refuses Latin-1, links and folders, and a file that grew after its status was taken', () => {
    expect(readTextFile(tempFile(Buffer.from('größe', 'latin1')), limits)).toMatchObject({ problem: 'not-text' });
    const file = tempFile('ok');
    symlinkSync(file, `${file}.link`);
    expect(readTextFile(`${file}.link`, limits)).toMatchObject({ problem: 'unreadable' });
    expect(readTextFile(tempFolder(), limits)).toMatchObject({ problem: 'unreadable' });
    expect(readTextFile(join(file, 'below'), limits)).toEqual({ kind: 'missing' });
    const status = statSync(file);
    writeFileSync(file, ' '.repeat(21));
    expect(readTextFile(file, limits, status)).toMatchObject({ problem: 'too-large' });
  });

  it('sees a conflict only where a third text stands', () => {
    const conflicts = ['base\r\n', 'next ', 'other'].map((current) => isConflict(current, 'base', 'next'));
    expect(conflicts).toEqual([false, false, true]);
  });

  it.each([
    ['Expected a name in JSON at position 1 (line 1 column 2)', 'Expected a name (line 1, column 2)'],
    ['Unterminated string in JSON at position 7', 'Unterminated string (at character 7)'],
    [`Unexpected token 's', "{"key":sk-12345"... is not valid JSON`, 'not valid JSON'],
  ])('words the JSON failure %s', (message, problem) => {
    expect(jsonProblem(new SyntaxError(message))).toBe(problem);
  });
});

describe('writing', () => {
  it('makes a private file, also over a planted temporary link, and tells the watcher', () => {
    const [victim, file] = [tempFile('victim'), tempFile()];
    symlinkSync(victim, `${file}.${process.pid}.tmp`);
    const wrote = vi.fn();
    writeFileAtomic(file, 'new', { wrote });
    expect([textOf(file), textOf(victim), statSync(file).mode & 0o777]).toEqual(['new', 'victim', 0o600]);
    expect(wrote.mock.calls).toEqual([[file, 'new']]);
  });

  it('leaves nothing changed and nothing behind when the check refuses', () => {
    const file = tempFile('old');
    const wrote = vi.fn();
    const refuse = () => {
      throw new Error('changed meanwhile');
    };
    expect(() => writeFileAtomic(file, 'new', { wrote }, refuse)).toThrow('changed meanwhile');
    expect([textOf(file), readdirSync(join(file, '..')), wrote.mock.calls]).toEqual(['old', ['note.md'], []]);
  });

  it.each([
    { platform: 'win32', code: 'EBUSY', attempts: 4, content: 'new' },
    { platform: 'linux', code: 'EPERM', attempts: 1, content: 'new' },
    { platform: 'win32', code: 'ENOSPC', attempts: 1, content: 'longer old' },
    { platform: 'linux', code: 'EPERM', attempts: 1, content: 'longer old', throughLink: true },
  ] as const)('a rename that fails with $code on $platform leaves "$content"', (row) => {
    const file = tempFile('longer old');
    const target = row.throughLink ? `${file}.link` : file;
    if (row.throughLink) symlinkSync(file, target);
    const rename = vi.fn(() => {
      throw Object.assign(new Error('held'), { code: row.code });
    });
    const move = () => moveIntoPlace(tempFile('new'), target, row.platform, rename);
    if (row.content === 'new') move();
    else expect(move).toThrow('held');
    expect([textOf(file), rename.mock.calls.length]).toEqual([row.content, row.attempts]);
  });
});

describe('a text document', () => {
  it('tells its own write from an outside one and keeps what it rejects', () => {
    const file = tempFile();
    const document = new TextDocument({ file, limits, clock: new ManualClock() });
    document.write('mine');
    expect(document.check()).toBe(document.check());
    expect(document.isOutside(document.check())).toBe(false);

    writeFileSync(file, 'theirs');
    expect(document.isOutside(document.check())).toBe(true);
    expect(document.keepRejected()).toBe(true);
    expect([document.check().kind, textOf(join(file, '../note.rejected.md'))]).toEqual(['missing', 'theirs']);
    for (const text of ['theirs, mended', 'theirs, mended']) {
      writeFileSync(file, text);
      document.keepRejected('copy');
    }
    const kept = readdirSync(dirname(file)).filter((name) => name.includes('.rejected'));
    expect(kept.map((name) => textOf(join(dirname(file), name)))).toEqual(['theirs', 'theirs, mended']);
    rmSync(file);
    mkdirSync(file);
    expect(document.keepRejected('copy')).toBe(false);
  });

  it('reports a notice once for each change', () => {
    const onNotice = vi.fn();
    const document = new TextDocument({ file: tempFile(), limits, clock: new ManualClock(5), onNotice });
    expect([document.setNotice('bad', 'why'), document.setNotice('bad', 'why')]).toEqual([true, false]);
    expect(document.notice).toEqual({ problem: 'bad', detail: 'why', at: 5 });
    expect([document.setNotice(undefined), document.notice, onNotice.mock.calls.length]).toEqual([true, undefined, 2]);
  });
});

describe('an open file', () => {
  it('keeps its last good value through broken edits, and lists the problem meanwhile', () => {
    const file = tempFile('[1]');
    const log = memoryLog();
    const parse = vi.fn((text: string) =>
      text.startsWith('[') ? { value: JSON.parse(text) } : { problem: 'no list' },
    );
    const open = new OpenFile({ file, label: 'note', limits, empty: [], parse, log });
    const listener = vi.fn();
    onTestFinished(openFileProblems.listen(listener));
    expect([open.read(), open.read()]).toEqual(Array(2).fill({ value: [1], text: '[1]' }));
    expect([parse.mock.calls.length, open.changedSince('[1]')]).toEqual([1, false]);

    const edits = { 'not a list': 'no list', '[1,2': 'cannot be used', '[1,2,3,4,5,6]': 'too large to read' };
    for (const [text, problem] of Object.entries(edits)) {
      writeFileSync(file, text);
      expect(open.read()).toEqual({ value: [1], problem });
      expect(problemsOf('note')).toMatchObject([{ label: 'note', problem }]);
    }
    expect(open.changedSince('[1]')).toBe(true);

    rmSync(file);
    expect([open.read(), problemsOf('note'), listener.mock.calls.length]).toEqual([{ value: [] }, [], 4]);
    expect(log.entries.at(-1)?.message).toBe('open file usable again');
    open.write('[2]');
    expect(open.read().value).toEqual([2]);
  });
});
