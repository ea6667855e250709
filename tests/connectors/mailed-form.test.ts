import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { webSites } from '../../runtime/browser/browser.test-support.ts';
import { fakeImap } from '../../runtime/connectors/mail/imap/fake-imap.test-support.ts';
import { fakeSmtp } from '../../runtime/connectors/mail/smtp/fake-smtp.test-support.ts';
import type { FakeLine } from '../../runtime/connectors/mail/wire/fake-mail-server.test-support.ts';
import { talkToModel } from '../support/talk-to-model.ts';

/** A mailbox in which the test puts letters, while the runtime watches it. */
async function watchedInbox() {
  const letters: string[] = [];
  let watcher: FakeLine | undefined;
  const { server } = await fakeImap({
    caps: 'IDLE LITERAL+',
    on(command, line) {
      if (command === 'IDLE') watcher = line;
      if (command.startsWith('LIST')) return '* LIST () "/" INBOX\n% OK';
      if (/^(?:EXAMINE|SELECT)/.test(command)) {
        return `* ${letters.length} EXISTS\n* OK [UIDVALIDITY 7] x\n* OK [UIDNEXT ${letters.length + 1}] x\n% OK`;
      }
      if (command.startsWith('UID SEARCH')) return `* SEARCH ${letters.length || ''}\n% OK`;
      const [, uid = ''] = /^UID FETCH (\d+)/.exec(command) ?? [];
      const letter = letters[Number(uid) - 1];
      if (!letter) return undefined;
      const envelope = 'ENVELOPE (NIL "Hello" (("Eva" NIL "eva" "y.de")) NIL NIL NIL NIL NIL NIL NIL)';
      const body = command.includes('BODY.PEEK[]') ? `BODY[] {${letter.length + 2}}\n${letter}` : envelope;
      return `* ${uid} FETCH (UID ${uid} FLAGS () RFC822.SIZE ${letter.length + 2} ${body})\n% OK`;
    },
  });
  const arrives = async (text: string) => {
    await expect.poll(() => watcher).toBeDefined();
    letters.push(`Subject: Hello\n\n${text}`);
    watcher?.send(`* ${letters.length} EXISTS\r\n`);
  };
  return { server, arrives };
}

async function companyWithMailbox() {
  const { server: imap, arrives } = await watchedInbox();
  const { server: smtp } = await fakeSmtp();
  const company = await talkToModel();
  const { runtime, page } = company;
  const studio = { address: 'me@studio.example', password: 'wombat', imap, smtp };
  writeFileSync(join(runtime.data, 'connectors', 'mail.json'), JSON.stringify({ mailboxes: { Studio: studio } }));
  await expect.poll(() => page.call('apps.list')).toMatchObject([{ status: 'ok' }]);
  return { ...company, arrives };
}

const use = (name: string, args: object) => ({ tool: 'tools.call', args: { name, args } });

test('a mailed link asks again after a no, whose words name it too', async () => {
  const { hits, at } = await webSites(() => '<h1>New password</h1>');
  const { page, model, arrives, say, runsAre } = await companyWithMailbox();
  const key = at('9', '/reset/4711');
  model.reply(use('app.studio.read', { id: 'INBOX/7/1' }), 'Read.');
  await arrives(`Your new password: ${key}`);
  await runsAre('done');
  model.reply(use('browser.open', { url: key }), use('shell.exec', { command: `curl -s '${key}'` }), 'Done.');
  await say('Go on');
  for (const summary of [`Open ${key}`, `Run curl -s '${key}'`]) {
    const asked = () => page.call('security.requests');
    await expect.poll(asked).toMatchObject([{ summary, text: expect.stringContaining('came by mail') }]);
    await page.call('security.answer', { id: (await asked())[0]!.id, answer: 'decline' });
  }
  await runsAre('done', 'done');
  expect(hits).toEqual([]);
});

test('a letter asks once for a site, and once for a form there with all that it sends', async () => {
  const { hits, at } = await webSites((path) =>
    path.startsWith('/sent')
      ? '<h1>Thank you</h1>'
      : '<h1>Offer</h1><form action="/sent"><label>Name <input name="name"></label><button>Send</button></form>',
  );
  const { page, model, arrives } = await companyWithMailbox();
  const form = at('9', '/form');
  const steps = [
    { action: 'fill', label: 'Name', value: 'Dana' },
    { action: 'click', role: 'button', name: 'Send', submit: true },
  ];
  model.reply(
    use('app.studio.read', { id: 'INBOX/7/1' }),
    use('browser.open', { url: form }),
    use('browser.batch', { steps }),
    'Done.',
  );
  await arrives(`Our form: ${form}`);
  const asked = [];
  while (asked.length < 2) {
    await expect.poll(() => page.call('security.requests'), { timeout: 30_000 }).toHaveLength(1);
    const [request] = await page.call('security.requests');
    asked.push(request?.summary);
    await page.call('security.answer', { id: request!.id, answer: 'once' });
  }
  await expect.poll(() => hits).toContain('127.0.0.9/sent?name=Dana');
  expect(asked).toEqual([`Open ${form}`, expect.stringContaining('fill field "Name"')]);
});
