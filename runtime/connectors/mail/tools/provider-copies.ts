import { setTimeout as sleep } from 'node:timers/promises';
import { secondMs } from '../../../../common/time/durations.ts';
import { imapString } from '../imap/imap-strings.ts';
import type { ImapMailbox } from '../mailbox/imap-mailbox.ts';

const lookEveryMs = secondMs;

/** Many providers put a copy of each letter into Sent themselves, a moment after they took it. Another would be a second one. */
export class ProviderCopies {
  /** Learned from the first letter of the connection. */
  #areMade?: boolean;

  constructor(private readonly waitMs = 5 * secondMs) {}

  /** Waits for the copy where one may come. */
  async has(mailbox: ImapMailbox, messageId: string): Promise<boolean> {
    if (!(await mailbox.special('sent'))) return false;
    const patience = { true: 4, undefined: 1, false: 0 }[`${this.#areMade}`];
    for (let waited = 0; ; waited += lookEveryMs) {
      const { uids } = await mailbox.search({ role: 'sent' }, ['HEADER Message-ID', imapString(messageId)]);
      const isThere = uids.length > 0;
      if (isThere || waited >= patience * this.waitMs) {
        this.#areMade = isThere;
        return isThere;
      }
      await sleep(Math.min(lookEveryMs, this.waitMs), undefined, { ref: false });
    }
  }
}
