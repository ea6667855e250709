import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { mailboxFields } from '../../../common/connectors/mailbox-settings.ts';
import { serverFields } from '../../../common/connectors/server-entry.ts';
import type { JsonObject } from '../../../common/json.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { type ConnectorChange, changeConnectors } from './change-connectors.ts';
import { type ConnectorFiles, openConnectorFiles } from './connector-files.ts';
import { readConnectors } from './read-connectors.ts';

const mailbox = { address: 'a@example.org', password: 'secret://mail' };
const server = { url: 'https://example.org/mcp' };

type Entries = Record<string, unknown>;

/** Both files, given as their entries or as their text. */
function filesWith(mcp: Entries | string = {}, mail: Entries | string = {}) {
  const data = tempFolder();
  mkdirSync(join(data, 'connectors'));
  const pathOf = (name: string) => join(data, 'connectors', name);
  const write = (name: string, section: string, given: Entries | string) =>
    writeFileSync(pathOf(name), typeof given === 'string' ? given : JSON.stringify({ [section]: given }));
  write('mcp.json', 'mcpServers', mcp);
  write('mail.json', 'mailboxes', mail);
  return { files: openConnectorFiles(data), pathOf, textOf: (name: string) => readFileSync(pathOf(name), 'utf8') };
}

const idsOf = (files: ConnectorFiles) => readConnectors(files).connectors.map(({ id }) => id);

test.each([
  ['emptied', ''],
  ['cut off', '{"mcpServers": {"Ta'],
  ['filled with zeros', '\0\0\0'],
])('apps outlive a file that a crash has %s', (_, left) => {
  const { pathOf, textOf } = filesWith({ Tasks: server });
  const kept = new Map<string, unknown>();
  const memoryOf = (label: string) => ({
    recall: () => kept.get(label),
    keep: (value: unknown) => void kept.set(label, value),
  });
  const start = () => openConnectorFiles(join(pathOf('..')), { memoryOf });
  const before = idsOf(start());
  writeFileSync(pathOf('mcp.json'), left);
  const files = start();
  expect([before, idsOf(files), start().mcp.isWhole()]).toEqual([['tasks'], ['tasks'], false]);

  files.mcp.prepare();
  // What somebody may have been writing stays for them to mend.
  expect(textOf('mcp.json')).toBe(left || `${JSON.stringify({ mcpServers: { Tasks: server } }, null, 2)}\n`);
});

describe('reading', () => {
  test('missing files are no connectors, and are made', () => {
    const data = tempFolder();
    const files = openConnectorFiles(data);
    expect(readConnectors(files)).toEqual({ connectors: [], problems: [] });
    files.mail.prepare();
    expect(readFileSync(join(data, 'connectors', 'mail.json'), 'utf8')).toBe('{\n  "mailboxes": {}\n}\n');
    expect(existsSync(join(data, 'connectors', 'mcp.json'))).toBe(false);
  });

  test.each<[string[], string[], string[]]>([
    [
      ['Notion', 'notion!', 'App', '42 Tasks', 'Café Ünïcode', '会議'],
      [],
      ['notion', 'notion-2', 'app-2', 'app-42-tasks', 'cafe-unicode', 'app-3'],
    ],
    [['Work'], ['Work', 'work!'], ['work', 'work-2', 'work-3']],
    [['a'.repeat(30), 'A'.repeat(24), '__proto__'], [], ['a'.repeat(24), `${'a'.repeat(22)}-2`, 'proto']],
  ])('names %j and %j get their ids', (servers, mailboxes, ids) => {
    const named = (names: string[], entry: object) => Object.fromEntries(names.map((name) => [name, entry]));
    expect(idsOf(filesWith(named(servers, server), named(mailboxes, mailbox)).files)).toEqual(ids);
  });

  test.each<[JsonObject, JsonObject, string?]>([
    [
      { ...server, command: 'x', headers: { a: 'b', c: 1 } },
      { transport: 'http', url: server.url, headers: { a: 'b' } },
    ],
    [
      { command: ' npx ', args: ['-y', 1] },
      { transport: 'stdio', command: 'npx', args: ['-y'] },
    ],
    [{ ...server, tools: ['search'] }, { transport: 'http' }],
    [
      { ...server, tools: { search: { cost: { usdPerCall: 0.05 } }, read: true } },
      { toolPrices: new Map([['search', 0.05]]) },
    ],
    [
      { ...server, tools: { search: { cost: { usdPerCall: 0 } } } },
      { toolPrices: new Map([['search', 'unreadable']]) },
      'tools."search".cost must be {"usdPerCall": <number above 0>}; the tool does not run until it is.',
    ],
    [{ ...server, tools: 'free' }, { toolPrices: 'unreadable' }, 'none of its tools runs until it is.'],
    [
      { ...server, resultProjection: { list: { rowsField: 'rows', fields: ['id'], more: 1 } } },
      { resultProjection: 'invalid' },
      'invalid resultProjection rules.',
    ],
    [{ ...server, disabled: true }, { enabled: false }],
  ])('server %j', (entry, expected, problem) => {
    const { connectors, problems } = readConnectors(filesWith({ Tasks: entry }).files);
    expect(connectors).toMatchObject([expected]);
    expect(problems.map(({ text }) => text)).toEqual(problem ? [expect.stringContaining(problem)] : []);
  });

  test.each<[JsonObject, JsonObject]>([
    [{ host: 'h' }, { port: 993, tls: 'implicit' }],
    [
      { host: 'h', tls: 'starttls' },
      { port: 143, tls: 'starttls' },
    ],
    [{ host: 'h', port: '2525' }, { port: 2525 }],
  ])('IMAP server %j', (imap, expected) => {
    const { connectors } = readConnectors(filesWith({}, { Work: { ...mailbox, imap, contactStopFile: 3 } }).files);
    expect(connectors).toMatchObject([{ mail: { imap: expected, contactStopFile: '' } }]);
  });

  test('an entry with a problem keeps its id from the next one of that name', () => {
    const broken = { ur: 'x' };
    expect(idsOf(filesWith({ Work: broken, 'work!': server, Mail: 1 }, { Mail: mailbox }).files)).toEqual([
      'work-2',
      'mail-2',
    ]);
  });

  test('a broken file keeps its last good entries and says where it breaks, without quoting them', () => {
    const { files, pathOf } = filesWith({ Tasks: server, Broken: { ur: 'x' } });
    expect(readConnectors(files)).toMatchObject({
      connectors: [{ id: 'tasks' }],
      problems: [{ file: 'mcp', text: 'mcp.json: "Broken" needs "url" or "command".' }],
    });
    writeFileSync(pathOf('mcp.json'), '{"mcpServers": {"Tasks": {"headers": {"Authorization": "hunter2" oops');
    const { connectors, problems } = readConnectors(files);
    expect(connectors).toHaveLength(1);
    expect(problems[0]?.text).toMatch(/^mcp\.json: .*\((line|at character) .*\)\.$/);
    expect(problems[0]?.text).not.toContain('hunter2');
  });
});

describe('changing', () => {
  const tasks = { id: 'tasks', name: 'Tasks', transport: 'http' } as const;
  const add = (entry: JsonObject, name = 'New'): ConnectorChange => ({ kind: 'add', entries: [{ name, entry }] });

  test('an entry is added, switched, given a token and removed, and whatever else the file holds stays', () => {
    const { files, pathOf, textOf } = filesWith();
    writeFileSync(pathOf('mcp.json'), '{"mine": 1, "mcpServers": {"__proto__": {"url": "https://a.example"}}}');
    const entryOf = (name: string) => JSON.parse(textOf('mcp.json')).mcpServers[name];
    changeConnectors(files, add({ ...server, headers: { AUTHORIZATION: 'token secret://a' } }, 'Tasks'));
    changeConnectors(files, { kind: 'setEnabled', ...tasks, enabled: false });
    expect(entryOf('Tasks')).toMatchObject({ disabled: true });
    changeConnectors(files, { kind: 'setEnabled', ...tasks, enabled: true });
    changeConnectors(files, { kind: 'setToken', ...tasks, secretId: 'b' });
    expect(entryOf('Tasks')).toEqual({ ...server, headers: { Authorization: 'Bearer secret://b' } });
    changeConnectors(files, { kind: 'remove', ...tasks });
    expect(textOf('mcp.json')).toBe(
      '{\n  "mine": 1,\n  "mcpServers": {\n    "__proto__": {\n      "url": "https://a.example"\n    }\n  }\n}\n',
    );
  });

  test.each<[string, ConnectorChange]>([
    ['"Tasks" is there already', add(server, 'Tasks')],
    ['needs a name', add(server, ' ')],
    ['Integer connector names', add(server, '7')],
    ['would change another app id', add(server, 'mail')],
    ['unsupported fields', add({ ...server, tools: {} })],
    ['Invalid connector resultProjection', add({ ...server, resultProjection: {} })],
    ['not both', add({ ...server, serverUrl: server.url })],
    ['either one HTTP server or one local command', add({ ...server, env: {} })],
    ['without embedded credentials', add({ url: 'https://ann:pass@example.org' })],
    ['Sensitive headers', add({ ...server, headers: { 'X-Api-Key': 'hunter2' } })],
    ['Sensitive headers', add({ ...server, headers: { Authorization: 'Bearer hunter2' } })],
    ['Sensitive environment', add({ command: 'x', env: { API_TOKEN: 'hunter2' } })],
    ['no longer exists', { kind: 'remove', ...tasks, name: 'Gone' }],
    ['Connector changed', { kind: 'remove', ...tasks, id: 'other' }],
    ['would change another app id', { kind: 'remove', ...tasks }],
  ])('refused: %s (%#)', (text, change) => {
    const { files, textOf } = filesWith({ Tasks: server, 'tasks!': server }, { Mail: mailbox });
    const before = textOf('mcp.json');
    expect(() => changeConnectors(files, change)).toThrow(text);
    expect(textOf('mcp.json')).toBe(before);
  });

  test('a change never overwrites an edit that came meanwhile, of either file', () => {
    const { files, pathOf, textOf } = filesWith({ Tasks: server });
    readConnectors(files);
    const { write } = files.mcp;
    files.mcp.write = (content, check) => {
      writeFileSync(pathOf('mail.json'), '{"mailboxes": {"new": {}}}');
      write.call(files.mcp, content, check);
    };
    expect(() => changeConnectors(files, { kind: 'remove', ...tasks })).toThrow('Connector files changed; refresh');
    expect(textOf('mcp.json')).toContain('Tasks');
  });
});

test.each([
  ['mail.json', 'A mailbox', mailboxFields],
  ['mcp.json', 'An MCP server', serverFields],
])('the skill that agents write %s by names the fields that it is to name', (_, title, fields) => {
  const skill = readFileSync('resources/skills/connect-apps/SKILL.md', 'utf8');
  const section = skill.split(/^## /m).find((part) => part.startsWith(title)) ?? '';
  const named = (field: string) => new RegExp(`["\`]${field}["\`]`).test(section);
  const expected = Object.entries(fields).map(([field, { inSkill }]) => [field, inSkill]);
  expect(Object.keys(fields).map((field) => [field, named(field)])).toEqual(expected);
});
