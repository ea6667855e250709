import { connect } from 'node:tls';
import { mebibyte } from '../common/sizes.ts';
import { testMailTarget } from '../runtime/connectors/mail/mail-target.test-support.ts';
import { ImapMailbox } from '../runtime/connectors/mail/mailbox/imap-mailbox.ts';
import { hostileMails } from '../runtime/connectors/mail/mime/hostile-mails.test-support.ts';
import { parseMessage } from '../runtime/connectors/mail/mime/parse-message.ts';
import { openMailbox } from '../runtime/connectors/mail/tools/mailbox-connector.ts';
import { type Dovecot, startDovecot } from '../tests/peers/mail/dovecot.ts';
import { medianTime, report } from './measure.ts';

const runs = 5;
const word = 'Mietvertrag';
const listing = 'FLAGS ENVELOPE INTERNALDATE RFC822.SIZE BODY.PEEK[]<0.8192>';

/** Against a real server, beside the same commands with nobody who makes sense of the answers. */
export async function run(): Promise<void> {
  const dovecot = await startDovecot();
  try {
    for (const count of [1000, 10_000]) await searching(dovecot, count);
    for (const size of [12, 47]) await fetching(dovecot, size);
    readingHostileMails();
  } finally {
    await dovecot.stop();
  }
}

async function searching(dovecot: Dovecot, count: number): Promise<void> {
  const user = `search${count}`;
  dovecot.fill(user, mailsOf(count));
  const { target } = testMailTarget(dovecot.imap, { login: async () => dovecot.login(user), onNewMail: undefined });
  const mailbox = await openMailbox(target);
  const bare = await bareSession(dovecot, user);
  const uids = Array.from({ length: 50 }, (_, at) => count - at).join(',');
  const ours = () => mailbox.callTool('search', { query: word, limit: 50 });
  const theirs = async () => {
    await bare.ask(`UID SEARCH TEXT "${word}"`);
    await bare.ask(`UID FETCH ${uids} (UID ${listing})`);
  };
  // The first search makes the server read every mail.
  await ours();
  const label = `search ${count.toLocaleString('en')} mails, show 50`;
  report(
    'ms',
    { label, value: await medianTime(runs, ours) },
    { label: 'bare socket', value: await medianTime(runs, theirs) },
  );
  bare.close();
  await mailbox.close();
}

/** A literal may have 48 MiB. */
async function fetching(dovecot: Dovecot, size: number): Promise<void> {
  const user = `fetch${size}`;
  dovecot.fill(user, [Buffer.from(`Subject: Large\r\n\r\n${`${'x'.repeat(70)}\r\n`.repeat((size * mebibyte) / 72)}`)]);
  const { target } = testMailTarget(dovecot.imap, { login: async () => dovecot.login(user), onNewMail: undefined });
  const mailbox = new ImapMailbox(target);
  await mailbox.search('INBOX', []);
  const bare = await bareSession(dovecot, user);
  const ours = () => mailbox.fetch([1], 'BODY.PEEK[]');
  const theirs = () => bare.ask('UID FETCH 1 (UID BODY.PEEK[])');
  await ours();
  report(
    'ms',
    { label: `fetch a mail of ${size} MiB`, value: await medianTime(runs, ours) },
    { label: 'bare socket', value: await medianTime(runs, theirs) },
  );
  bare.close();
  await mailbox.close();
}

/** Nothing else happens while a mail is taken apart. */
function readingHostileMails(): void {
  const timeOfMail = (mail: string) => {
    const raw = Buffer.from(mail);
    const times = Array.from({ length: runs }, () => {
      const start = performance.now();
      parseMessage(raw);
      return performance.now() - start;
    });
    return Math.min(...times);
  };
  const times = Object.entries(hostileMails).map(([name, mail]) => ({ name, ms: timeOfMail(mail) }));
  const [worst = { name: '', ms: 0 }] = times.sort((a, b) => b.ms - a.ms);
  const honest = timeOfMail(
    `Content-Transfer-Encoding: quoted-printable\n\n${'Die Miete ist f=C3=BCr Mai =\nf=C3=A4llig.\n'.repeat(50_000)}`,
  );
  report(
    'ms',
    { label: `worst hostile mail of 2 MiB: ${worst.name}`, value: worst.ms },
    { label: 'honest one', value: honest },
  );
}

function* mailsOf(count: number): Generator<Buffer> {
  for (let at = 0; at < count; at++) {
    const text = 'Die Wohnung ist frei, der Mietvertrag liegt bei.\r\n'.repeat(20);
    yield Buffer.from(`From: Eva <eva${at}@y.de>\r\nTo: me@x.de\r\nSubject: Mail ${at}\r\n\r\n${text}`);
  }
}

/** Sends commands, and gives what comes until their end in one piece. */
async function bareSession({ imap, login }: Dovecot, name: string) {
  const socket = connect({ host: imap.host, port: imap.port, rejectUnauthorized: false });
  let tag = 0;
  const ask = (command: string) =>
    new Promise<Buffer>((resolve) => {
      const end = `\r\nT${++tag} OK`;
      const chunks: Buffer[] = [];
      let tail = '\r\n';
      const listen = (data: Buffer) => {
        chunks.push(data);
        tail = (tail + data.toString('latin1', Math.max(0, data.length - 2000))).slice(-4000);
        if (!tail.includes(end)) return;
        socket.off('data', listen);
        resolve(Buffer.concat(chunks));
      };
      socket.on('data', listen).write(`T${tag} ${command}\r\n`);
    });
  const { user, password } = login(name);
  await ask(`AUTHENTICATE PLAIN ${Buffer.from(`\0${user}\0${password}`).toString('base64')}`);
  await ask('SELECT INBOX');
  return { ask, close: () => socket.destroy() };
}
