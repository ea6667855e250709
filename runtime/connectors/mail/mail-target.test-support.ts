import type { MailServer } from '../../../common/connectors/mailbox-settings.ts';
import type { MaskedText } from '../../../common/portion.ts';
import type { LetterNotInSent, MailMark, MailTarget, NewMailInfo } from './mail-target.ts';

/** A mailbox at these servers, and everything that its watch reports. */
export function testMailTarget(imap: MailServer, more: Partial<MailTarget> = {}) {
  const news: NewMailInfo[] = [];
  let mark: MailMark | undefined;
  let letters: LetterNotInSent[] = [];
  const target: MailTarget = {
    kind: 'mail',
    id: 'post',
    address: 'me@x.de',
    imap,
    smtp: imap,
    paths: { data: '/nowhere' },
    zone: () => 'Europe/Berlin',
    mask: (text) => text.replaceAll('correct horse battery', '••••') as MaskedText,
    login: async () => ({ user: 'me', password: 'geheim wort' }),
    onNewMail: (info) => void news.push(info),
    mark: { get: () => mark, set: (next) => (mark = next) },
    notInSent: { get: () => letters, set: (next) => (letters = next) },
    ...more,
  };
  return { target, news, mark: () => mark };
}
