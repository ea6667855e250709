import { attempt } from '../../../../common/attempt.ts';
import { mailboxLabel } from '../../../../common/connectors/mailbox-label.ts';
import { humanId } from '../../../../common/ids.ts';
import { appSource, type Origin } from '../../../../common/origin.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { assistantOf } from '../../../org/agents/assistant-of.ts';
import type { Services } from '../../../services.ts';
import { isNewMail, isNewsOfMail, mailWakeKey } from '../../../tasks/wakes/mail-wakes.ts';
import type { Wake } from '../../../tasks/wakes/wake.ts';
import { sendersOf } from '../../../visibility/colleague-ids.ts';
import { wordsFor } from '../../../visibility/whose-words.ts';
import { agentMeant } from '../../files/mail-agent-ids.ts';
import type { NewMailInfo } from '../mail-target.ts';
import { mailWakeNote, type WatchedMailbox } from './mail-wake-note.ts';
import { tellUndelivered } from './tell-undelivered.ts';

interface NewMailWakeOptions {
  services: Services;
  /** The app's connector, while it is connected. */
  connected(appId: string): WatchedMailbox | undefined;
}

const maxCount = 10_000;
/** The last of them sends the agent to look for all unread mail; more would only make its next prompt longer. */
const maxWaiting = 20;
const maxLetters = 50;

/** Wakes the agent whose job a mailbox is, at most once a minute for each mailbox. One for the whole runtime. */
export class NewMailWake {
  /** When each mailbox last woke somebody, or is going to. */
  readonly #last = new Map<string, number>();
  #closed = false;

  constructor(private readonly options: NewMailWakeOptions) {}

  notice(appId: string, info: NewMailInfo): void {
    const { services, connected } = this.options;
    const mailbox = this.#closed ? undefined : connected(appId);
    if (mailbox?.transport !== 'mail') return;
    if (info.generation && info.generation !== mailbox.mailGeneration) return;
    for (const letter of info.undelivered ?? []) {
      const origin = mailWakeOrigin(mailbox, { ...info, messageIds: [letter.report] });
      const dueAt = this.#dueAt(appId, []);
      if (tellUndelivered(services, mailbox, letter, { origin, dueAt })) this.#last.set(appId, dueAt);
    }
    if (info.undelivered && info.count === 0) return;
    const agent = attempt(() => mailWakeAgent(services, mailbox));
    if (!agent) {
      services.log.info('new mail: no agent to wake', { appId });
      return;
    }
    const source = appSource(appId);
    const wakes = services.wakes.list(agent.id).filter(({ origin }) => origin?.source === source);
    const waiting = wakes.filter((wake) => wake.claimedAt === undefined && isNewMail(wake));
    const lettersIn = ({ origin }: Pick<Wake, 'origin'>) => origin?.mailProvenance?.messageIds.length ?? 0;
    const letters = waiting.reduce((sum, wake) => sum + lettersIn(wake), 0);
    if (waiting.length >= maxWaiting || letters >= maxLetters) return;
    const count = info.count > 0 ? Math.min(maxCount, Math.floor(info.count)) : 1;
    const origin = mailWakeOrigin(mailbox, info);
    const isLast = waiting.length + 1 === maxWaiting || letters + lettersIn({ origin }) >= maxLetters;
    const { since = isLast && info.messageIds ? services.clock.now() : undefined } = info;
    const news = {
      note: mailWakeNote(mailbox, { ...info, since, count: Math.max(1, count) }, isLast),
      origin,
      wokenBy: wordsFor(sendersOf(origin)),
    };
    // Together, or a crash in between would leave mail that counts as heard of and woke nobody.
    services.db.tx(() => {
      if (!isNewsOfMail(services, news)) return;
      const dueAt = this.#dueAt(appId, wakes);
      this.#last.set(appId, dueAt);
      services.wakes.wake({ ...news, agentId: agent.id, reason: 'event', dueAt, coalesceKey: mailWakeKey(appId) });
    });
  }

  /** Later notices are ignored. */
  close(): void {
    this.#closed = true;
  }

  /** News that comes while a wake of the mailbox waits joins it. */
  #dueAt(appId: string, wakes: readonly Wake[]): number {
    const now = this.options.services.clock.now();
    const last = this.#last.get(appId) ?? Number.NEGATIVE_INFINITY;
    return Math.max(last > now ? last : Math.max(now, last + minuteMs), ...wakes.map(({ dueAt }) => dueAt));
  }
}

/** The agent that the mailbox names, else the owner's assistant; nobody where the owner wants that. */
export function mailWakeAgent(services: Services, { mail }: Pick<WatchedMailbox, 'mail'>): Agent | undefined {
  if (mail?.agent === false) return undefined;
  return (mail?.agent && agentMeant(mail.agent, services.agents.list())) || assistantOf(services, humanId);
}

/** Names the messages, so that the work which they start can be held to them. */
function mailWakeOrigin(mailbox: WatchedMailbox, { generation, messageIds = [] }: NewMailInfo): Origin {
  return {
    source: appSource(mailbox.id),
    label: `New mail in ${mailboxLabel(mailbox)}`,
    mailProvenance: { appId: mailbox.id, generation, messageIds },
  };
}
