import { connect } from 'node:net';
import { connect as connectTls } from 'node:tls';
import { expect, test } from 'vitest';
import type { MailSockets } from '../mail-server.ts';
import { fakeMailServer } from '../wire/fake-mail-server.test-support.ts';
import { fakeImap, type ImapScript } from './fake-imap.test-support.ts';
import { ImapConnection, type ImapOptions } from './imap-connection.ts';

async function connected(script: ImapScript = {}, options: ImapOptions = {}) {
  const fake = await fakeImap(script);
  const connection = await ImapConnection.open(fake.server, options);
  return { fake, connection };
}

test('over STARTTLS only what was said encrypted counts', async () => {
  const { fake, connection } = await connected({ tls: 'starttls', caps: 'IMAP4rev1 IDLE' });
  expect(fake.commands).toEqual(['STARTTLS', 'CAPABILITY']);
  expect([connection.has('idle'), connection.has('LITERAL+')]).toEqual([true, false]);
});

test.each<[string, ImapScript, string]>([
  ['a stranger', { greeting: 'HTTP/1.1 400 Bad Request' }, '127.0.0.1 did not greet like a mail server.'],
  [
    'a server without TLS',
    { tls: 'starttls', on: () => '% NO' },
    '127.0.0.1 does not offer an encrypted connection (STARTTLS).',
  ],
  ['a silent one', { greeting: '* OK', on: () => '' }, '127.0.0.1 did not answer in time.'],
])('%s is refused', async (_, script, message) => {
  const { server } = await fakeImap(script);
  await expect(ImapConnection.open(server, { timeoutMs: 200 })).rejects.toThrow(message);
});

test.each(['implicit', 'starttls'] as const)(
  'with %s TLS a server that only claims its name is refused',
  async (tls) => {
    const { server, commands } = await fakeImap({ tls });
    const sockets: MailSockets = {
      net: () => connect(server.port, '127.0.0.1'),
      tls: (options) => connectTls({ ...options, ...(!options.socket && { host: '127.0.0.1', port: server.port }) }),
    };
    const opening = ImapConnection.open({ ...server, host: 'mail.test' }, { sockets });
    await expect(opening).rejects.toThrow('The certificate of mail.test is not valid.');
    expect(commands).toEqual(tls === 'starttls' ? ['STARTTLS'] : []);
  },
);

test.each([
  ['LITERAL+', 5000, true],
  ['LITERAL-', 4096, true],
  ['LITERAL-', 4097, false],
  ['', 1, false],
])('with "%s" a literal of %i bytes goes at once: %s', async (caps, size, atOnce) => {
  let asked = false;
  const on = (command: string) => {
    asked ||= command.endsWith(`{${size}}`);
    return undefined;
  };
  const { fake, connection } = await connected({ caps: `IMAP4rev1 ${caps}`, on });
  await connection.command(['APPEND', Buffer.alloc(size, 'x'), '"end"']);
  expect([fake.commands, asked]).toEqual([[`APPEND ${'x'.repeat(size)} "end"`], !atOnce]);
});

test('a refused literal stays unsent, and the connection goes on', async () => {
  const on = (command: string) => (command.endsWith('}') ? '% NO [TOOBIG] Too large' : undefined);
  const { fake, connection } = await connected({ caps: 'IMAP4rev1', on });
  const append = connection.command(['APPEND', Buffer.from('secret')]);
  const noop = connection.command(['NOOP']);
  await expect(append).rejects.toMatchObject({ status: 'NO', code: 'TOOBIG', message: 'Too large' });
  await noop;
  expect(fake.commands).toEqual(['NOOP']);
});

test('a refusal that comes early does not mix the next command into a literal', async () => {
  const size = 8 * 2 ** 20;
  let said = '';
  const server = await fakeMailServer('implicit', (line) => {
    line.send('* OK [CAPABILITY LITERAL+] ready\r\n');
    return (data) => {
      if (!said) line.send('T1 NO Too large\r\n');
      said += data.replaceAll('x', '');
      if (said.endsWith('NOOP\r\n')) line.send('T2 OK\r\n');
    };
  });
  const connection = await ImapConnection.open(server);
  const append = connection.command(['APPEND', Buffer.alloc(size, 'x')]);
  const noop = connection.command(['NOOP']);
  await expect(append).rejects.toThrow('Too large');
  await noop;
  expect(said).toBe(`T1 APPEND {${size}+}\r\n\r\nT2 NOOP\r\n`);
});

test('a command that would become two is never sent', async () => {
  const { fake, connection } = await connected();
  await expect(connection.command(['NOOP\r\nT2 LOGOUT'])).rejects.toThrow('The connection to 127.0.0.1 failed.');
  expect(fake.commands).toEqual([]);
});

test('a server that falls silent ends the connection, and the command may have been carried out', async () => {
  let closed = 0;
  const { connection } = await connected({ on: () => '* 1 EXISTS' }, { timeoutMs: 200, onClose: () => closed++ });
  const [late, next] = [connection.command(['MOVE']), connection.command(['NOOP'])];
  await expect(late).rejects.toMatchObject({ message: '127.0.0.1 did not answer in time.', sent: true });
  await expect(next).rejects.toMatchObject({ message: 'The mail connection was closed.', sent: false });
  expect(closed).toBe(1);
});

test('a large message may take its time on a slow line', async () => {
  /** 64 KB leave in 10 ms. */
  const slow: MailSockets['tls'] = (options) => {
    const socket = connectTls(options);
    const write = socket.write.bind(socket) as (data: Buffer, sent: (error?: Error | null) => void) => boolean;
    const later = (data: Buffer, sent: (error?: Error | null) => void) =>
      write(data, (error) => void setTimeout(sent, data.length / 6500, error));
    return Object.assign(socket, { write: later });
  };
  const { fake, connection } = await connected({}, { timeoutMs: 400, sockets: { tls: slow } });
  await connection.command(['APPEND Sent', Buffer.alloc(6_000_000, 'a')]);
  expect(fake.commands.at(-1)).toHaveLength(6_000_012);
});

test('IDLE hears of new mail until it is stopped', async () => {
  const heard: string[] = [];
  const { fake, connection } = await connected({}, { onUntagged: ({ type }) => heard.push(type) });
  const idle = await connection.idle();
  fake.line().send('* 5 EXISTS\r\n');
  await expect.poll(() => heard).toEqual(['EXISTS']);
  const noop = connection.command(['NOOP']);
  await idle.stop();
  await noop;
  expect(fake.commands).toEqual(['IDLE', 'DONE', 'NOOP']);
});
