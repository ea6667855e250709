import { expect, test } from 'vitest';
import { mailEntry, readMailFile } from './mailbox.ts';
import { readPastedServers } from './paste-json-form.tsx';
import { holdsOpenKey, withHandles } from './server-secrets.ts';
import { isHomeNetwork, namedValues, nameForServer, splitCommand } from './typed-server.ts';

test.each([
  ['https://mcp.notion.com/mcp', 'notion'],
  ['http://192.168.1.5:8000/mcp', '192.168.1.5'],
  ['npx -y @modelcontextprotocol/server-filesystem@1.2 "C:/My docs"', 'server-filesystem'],
  ['uvx --from git mcp-server-time.py', 'mcp-server-time'],
  ['npx mcp-remote https://api.example.com/sse', 'example'],
  ['C:\\tools\\notes.exe', 'notes'],
])('%s is called %s', (typed, name) => {
  const { command, args } = splitCommand(typed);
  expect(nameForServer(command, args)).toBe(name);
});

test('quotes hold words together wherever they stand', () => {
  const typed = `"C:/My tools/x.exe" --folder="My notes" --json '{"a": 1}' it's ""`;
  expect(splitCommand(typed)).toEqual({
    command: 'C:/My tools/x.exe',
    args: ['--folder=My notes', '--json', '{"a": 1}', "it's", ''],
  });
});

test.each([
  [
    'a line from inside a block',
    '"files": { "command": "npx", "args": ["-y"] },',
    [{ name: 'files', entry: { command: 'npx', args: ['-y'] } }],
  ],
  [
    'one server',
    '{ "type": "http", "serverUrl": "https://mcp.linear.app/mcp" }',
    [{ name: 'linear', entry: { url: 'https://mcp.linear.app/mcp' } }],
  ],
  [
    'a whole block',
    '\ufeff{ "mcpServers": { "a": { "url": "https://a.example" } } }',
    [{ name: 'a', entry: { url: 'https://a.example' } }],
  ],
  ['a list', '[1]', 'This is JSON, but not an object of servers'],
  ['a server without a target', '{ "a": { "args": [] } }', '"a" needs a "command" or a "url"'],
  ['nothing to add', '{}', 'No server in it'],
])('reads %s', (_, text, expected) => {
  const { servers, problem } = readPastedServers(text);
  expect(problem ?? servers).toEqual(expected);
});

test('keys and tokens give way to handles, whatever the runtime would refuse in the clear', async () => {
  const entry = {
    headers: { Authorization: 'Bearer abc', 'X-Team': 'blue', 'X-Key': 'k' },
    env: {
      API_KEY: 'k',
      TOKEN_FILE: '/t',
      KEY_PATH: '/p',
      SLACK_WEBHOOK_URL: 'https://hooks.example/T0/B0',
      SENTRY_DSN_HOST: 'k@s.example',
      FIELDS_NAME: 'plain',
      // biome-ignore lint/suspicious/noTemplateCurlyInString: so a placeholder looks.
      PASSWORD: '${PASSWORD}',
      TOKEN: 'secret://x',
      DB: 'pg://a:b@host/db',
    },
  };
  expect(await withHandles(entry, ({ value }) => `of-${value.replaceAll(/\W/g, '')}`)).toEqual({
    headers: { Authorization: 'Bearer secret://of-abc', 'X-Team': 'blue', 'X-Key': 'secret://of-k' },
    env: {
      ...entry.env,
      API_KEY: 'secret://of-k',
      TOKEN_FILE: 'secret://of-t',
      SLACK_WEBHOOK_URL: 'secret://of-httpshooksexampleT0B0',
      SENTRY_DSN_HOST: 'secret://of-ksexample',
      DB: 'secret://of-pgabhostdb',
    },
  });
});

test.each([
  [{ url: 'https://mcp.example/mcp?exampleApiKey=1f2e' }, true],
  [{ url: 'https://mcp.example/mcp?team=blue' }, false],
  [{ args: ['--api-key', 'abc'] }, true],
  [{ args: ['--token=abc'] }, true],
  [{ args: ['mcp-remote', 'https://a.example/sse', '--header', 'Authorization: Bearer abc'] }, true],
  // biome-ignore lint/suspicious/noTemplateCurlyInString: so a placeholder looks.
  [{ args: ['-y', 'server-files', 'C:/Users/dana', '--token-file', '/t', '--token=${TOKEN}', '--no-password'] }, false],
])('%j says that a key stays in the file: %s', (entry, isTold) => expect(holdsOpenKey(entry)).toBe(isTold));

test.each([
  ['http://192.168.0.9/mcp', true],
  ['http://172.32.0.1', false],
  ['http://[fd00::1]:80', true],
  ['http://nas.local', true],
  ['http://nas.local.example.com', false],
  ['https://10.0.0.1', false],
])('%s lies in the home network: %s', (address, home) => expect(isHomeNetwork(address)).toBe(home));

test.each([
  ['headers', { name: 'X Y', value: '1' }, '"X Y" is not a header name'],
  ['env', { name: 'A=B', value: '1' }, '"A=B" is not a variable name'],
  ['env', { name: ' ', value: '1' }, 'Give every value a name'],
] as const)('refuses %s %o', (kind, row, problem) => expect(namedValues(kind, [row]).problem).toBe(problem));

test('refuses a name that is given twice, of which one value would be lost', () => {
  const rows = ['X-Team', 'x-team'].map((name) => ({ name, value: '1' }));
  expect([namedValues('headers', rows).problem, namedValues('env', rows).problem]).toEqual([
    '"x-team" is there twice',
    undefined,
  ]);
});

const mailbox = {
  address: ' a@b.example ',
  password: 'p',
  imapHost: '',
  imapPort: '',
  smtpHost: '',
  smtpPort: '',
  agent: '',
};

test.each([
  [{ agent: '1.1.5' }, { address: 'a@b.example', agent: '1.1.5' }],
  [
    { imapHost: 'i.example', imapPort: '143', smtpHost: 's.example' },
    {
      address: 'a@b.example',
      agent: false,
      imap: { host: 'i.example', port: 143, tls: 'starttls' },
      smtp: { host: 's.example', port: 465, tls: 'implicit' },
    },
  ],
])('a mailbox with %o', (servers, entry) => expect(mailEntry({ ...mailbox, ...servers })).toEqual(entry));

test.each([
  [{ address: 'a@b' }, 'Enter an email address'],
  [{ smtpPort: '25' }, 'Enter both servers'],
  [{ imapHost: 'i', smtpHost: 's', smtpPort: '0' }, 'A port is a number'],
])('a mailbox with %o is refused', (fields, problem) =>
  expect(() => mailEntry({ ...mailbox, ...fields })).toThrow(problem),
);

test('a mail.json that a person broke is left alone', () => {
  expect(() => readMailFile('[]')).toThrow('mail.json must hold an object. Open it and fix it first.');
  expect(() => readMailFile('{,')).toThrow('not valid JSON');
});
