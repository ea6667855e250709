import type { MailServer } from '../../../../common/connectors/mailbox-settings.ts';
import { fakeMailServer } from '../wire/fake-mail-server.test-support.ts';

/**
 * What the server says to a line that begins so. "" says nothing, and "close" hangs up. `said`: the lines of this
 * connection, for several may talk at once.
 */
type SmtpAnswer = string | ((said: readonly string[]) => string);
export type SmtpAnswers = Record<string, SmtpAnswer>;

const ready: SmtpAnswers = {
  '': '220 hi',
  EHLO: '250-here\r\n250 AUTH PLAIN',
  AUTH: '235 in',
  DATA: '354 go on',
  '.': '250 done',
};

/** An SMTP server that does what real ones seldom do. `lines` is all that it was told. */
export async function fakeSmtp(answers: SmtpAnswers = {}, tls: MailServer['tls'] = 'implicit') {
  const script = { ...ready, ...answers };
  const lines: string[] = [];
  const server = await fakeMailServer(tls, (line) => {
    const heard: string[] = [];
    const answer = (given: SmtpAnswer) => {
      const text = typeof given === 'string' ? given : given(heard);
      if (text === 'close') line.socket.destroy();
      else if (text) line.send(`${text}\r\n`);
      return text;
    };
    let held = '';
    let isData = false;
    answer(script[''] ?? '');
    return (data) => {
      const said = (held + data).split('\r\n');
      held = said.pop() ?? '';
      for (const text of said) {
        lines.push(text);
        heard.push(text);
        if (isData && text !== '.') continue;
        const start = Object.keys(script).findLast((key) => key && text.startsWith(key));
        isData = answer(start ? (script[start] ?? '') : '250 ok').startsWith('354');
        if (text === 'STARTTLS') line.startTls();
      }
    };
  });
  return { server, lines };
}
