import type { MailServer } from '../../../../common/connectors/mailbox-settings.ts';
import { type FakeLine, fakeMailServer } from '../wire/fake-mail-server.test-support.ts';

export interface ImapScript {
  tls?: MailServer['tls'];
  greeting?: string;
  caps?: string;
  /**
   * Gets each command without its tag, with its literals in place, and gives the lines of the answer; "%" stands for
   * the tag. Without an answer it is "% OK". A literal that waits for leave is asked about first, as "… {5}".
   */
  on?(command: string, line: FakeLine): string | undefined;
}

interface FakeImap {
  server: MailServer;
  /** Every command without its tag. */
  commands: string[];
  /** The newest connection. */
  line(): FakeLine;
}

/** An IMAP server that does what real ones won't. */
export async function fakeImap(script: ImapScript = {}): Promise<FakeImap> {
  const { tls = 'implicit', caps = 'IMAP4rev1 LITERAL+', greeting = `* OK [CAPABILITY ${caps}] ready` } = script;
  const commands: string[] = [];
  let newest: FakeLine;
  const server = await fakeMailServer(tls, (line) => {
    newest = line;
    let held = '';
    let command = '';
    let literal = 0;
    let idleTag = '';
    const answer = (text: string) => {
      const [tag = ''] = command.split(' ');
      line.send(`${text.replace(/^%/gm, tag).replaceAll('\n', '\r\n')}\r\n`);
    };
    const asked = () => command.slice(command.indexOf(' ') + 1);

    const run = (): string => {
      commands.push(asked());
      const scripted = script.on?.(asked(), line);
      if (scripted !== undefined) return scripted;
      const [tag = ''] = command.split(' ');
      if (command === 'DONE') return `${idleTag} OK`;
      if (asked() !== 'IDLE') return asked() === 'CAPABILITY' ? `* CAPABILITY ${caps}\n% OK` : '% OK';
      idleTag = tag;
      return '+ idling';
    };

    /** Says whether there may be more to take. */
    const take = (): boolean => {
      const end = literal || held.indexOf('\r\n');
      if (end < 0 || held.length < end) return false;
      command += held.slice(0, end);
      held = held.slice(literal ? end : end + 2);
      if (literal) {
        literal = 0;
        return true;
      }
      const [mark = '', size, plus] = /\{(\d+)(\+?)\}$/.exec(command) ?? [];
      const refusal = mark && !plus ? script.on?.(asked(), line) : undefined;
      if (mark && refusal === undefined) {
        if (!plus) answer('+ go on');
        command = command.slice(0, -mark.length);
        literal = Number(size);
        return true;
      }
      answer(refusal ?? run());
      if (asked() === 'STARTTLS' && !refusal) line.startTls();
      command = '';
      return true;
    };
    answer(greeting);
    return (data) => {
      held += data;
      while (take());
    };
  });
  return { server, commands, line: () => newest };
}
