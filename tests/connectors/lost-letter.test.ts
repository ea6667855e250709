import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { fakeImap } from '../../runtime/connectors/mail/imap/fake-imap.test-support.ts';
import { fakeSmtp } from '../../runtime/connectors/mail/smtp/fake-smtp.test-support.ts';
import { talkToModel } from '../support/talk-to-model.ts';
import { talk } from '../turns/talk.ts';

const answers: Record<string, string> = {
  LIST: '* LIST () "/" INBOX\n* LIST (\\Sent) "/" Sent\n% OK',
  SELECT: '* OK [UIDVALIDITY 7] x\n% OK',
};

test('a letter is not sent again when the runtime was killed before the mail server answered', async () => {
  const on = (command: string) => answers[command.split(' ')[0] ?? ''];
  const [imap, smtp] = [await fakeImap({ on }), await fakeSmtp({ '.': '' })];
  const { runtime, page, model, say } = await talkToModel();
  const studio = { address: 'me@studio.example', password: 'wombat', imap: imap.server, smtp: smtp.server };
  writeFileSync(join(runtime.data, 'connectors', 'mail.json'), JSON.stringify({ mailboxes: { Studio: studio } }));
  await expect.poll(() => page.call('apps.list')).toMatchObject([{ status: 'ok' }]);

  const use = (name: string, args: object) => ({ tool: 'tools.call', args: { name: `app.studio.${name}`, args } });
  const send = use('send', { to: 'eva@y.de', subject: 'Rent', text: 'Paid.' });
  model.reply(send);
  say('Write to eva@y.de').catch(() => {});
  await expect.poll(() => smtp.lines).toContain('.');
  await runtime.stop('SIGKILL');

  model.reply(send, use('search', { folder: 'sent' }), 'Done.');
  const again = await talk({ data: runtime.data, fake: false });
  await again.runsAre('interrupted', 'done');
  const told = model.requests.slice(-2).map(({ results }) => results.at(-1)?.text);
  const letter = '"Rent" to eva@y.de may have gone out';
  expect(told).toEqual([
    expect.stringContaining(`Not sent: ${letter}`),
    expect.stringContaining(`Not in this folder: ${letter}`),
  ]);
  expect(smtp.lines.filter((line) => line === 'DATA')).toHaveLength(1);
});
