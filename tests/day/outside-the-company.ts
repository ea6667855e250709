import { onTestFinished } from 'vitest';
import { FakeCalendarSignIn } from '../../fakes/fake-calendar-sign-in.ts';
import { FakeGoogleCalendar } from '../../fakes/fake-google-calendar.ts';
import { fakeImap } from '../../runtime/connectors/mail/imap/fake-imap.test-support.ts';
import { fakeSmtp } from '../../runtime/connectors/mail/smtp/fake-smtp.test-support.ts';

const mail = [
  'From: Eva Berg <eva@dock.example>',
  'To: anna@studio.example',
  'Subject: The Dock on 12 March',
  'Message-ID: <1@dock.example>',
  'Content-Type: text/plain',
  '',
  'Shall we hold the hall for you?',
].join('\r\n');

const envelope =
  '("Mon, 2 Mar 2026 09:05:00 +0000" "The Dock on 12 March" (("Eva Berg" NIL "eva" "dock.example")) NIL NIL NIL NIL NIL NIL NIL)';

const answers: Record<string, string> = {
  LIST: '* LIST () "/" INBOX\n* LIST (\\Sent) "/" Sent\n% OK',
  SELECT: '* OK [UIDVALIDITY 7] x\n% OK',
  'UID SEARCH': '* SEARCH 5\n% OK',
  'UID FETCH': `* 1 FETCH (UID 5 FLAGS () ENVELOPE ${envelope} RFC822.SIZE ${mail.length} BODY[] {${mail.length}}\n${mail.replaceAll('\r\n', '\n')})\n% OK`,
};

/** A mailbox with one mail in it, and what was sent from it. */
export async function mailboxWithOneMail() {
  const on = (command: string) => answers[Object.keys(answers).find((start) => command.startsWith(start)) ?? ''];
  const [imap, smtp] = [await fakeImap({ on }), await fakeSmtp()];
  return { mailId: 'INBOX/7/5', IMAP: imap.server, SMTP: smtp.server, sent: () => smtp.lines.join('\n') };
}

/** A Google calendar, and the variables that lead the runtime to it. */
export async function googleCalendar() {
  const [signIn, google] = [new FakeCalendarSignIn(), new FakeGoogleCalendar()];
  onTestFinished(() => {
    signIn.close();
    google.close();
  });
  return {
    env: { ...(await signIn.listen()), ...(await google.listen()), OSTREL_GOOGLE_CLIENT_ID: 'app' },
    titles: () => [...(google.calendars.get('primary')?.values() ?? [])].map(({ summary }) => summary),
  };
}
