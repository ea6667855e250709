import { plainSnippet } from '../../../../common/text/plain-text.ts';
import { isLiveAgentId } from '../../../org/member-ids.ts';
import type { Services } from '../../../services.ts';
import { colleaguesBehind } from '../../../visibility/colleague-turn.ts';
import { wordsFor } from '../../../visibility/whose-words.ts';
import type { UndeliveredLetter } from '../mail-target.ts';
import { isMadeHere } from '../mime/build-message.ts';
import { senderOf } from '../sent-letters.ts';
import { mailboxLabel, type WatchedMailbox } from './mail-wake-note.ts';

/** Wakes the agent that sent the letter, where it did; else the person wrote it in another program. */
export function tellUndelivered(services: Services, mailbox: WatchedMailbox, undelivered: UndeliveredLetter): void {
  const { letter, report } = undelivered;
  const run = senderOf(services, letter);
  const to = plainSnippet(undelivered.to.replaceAll('<', '(').replaceAll('>', ')'), 120);
  const subject = plainSnippet(undelivered.subject, 120);
  if (run && isLiveAgentId(services, run.agentId)) {
    const { agentId, conversationId, taskId, origin } = run;
    services.wakes.wake({
      agentId,
      reason: 'event',
      conversationId,
      taskId,
      origin,
      note: `My letter "${subject}" to ${to} did not arrive: the mail server gave it back. app.${mailbox.id}.read {id: "${report}"} says why. I find out the right address or another way, or tell whoever wanted it.`,
      coalesceKey: `undelivered:${letter}`,
      wokenBy: wordsFor(colleaguesBehind(services, run.id)),
    });
    return;
  }
  // An agent's letter that went out from another PC of the person is told of there.
  if (!run && isMadeHere(letter)) return;
  services.notifications.notify({
    kind: 'todo',
    title: `Not delivered: your letter to ${to}`,
    body: `"${subject}" came back to ${mailboxLabel(mailbox)}. The mail in its inbox says why.`,
    tag: `undelivered:${letter}`,
  });
}
