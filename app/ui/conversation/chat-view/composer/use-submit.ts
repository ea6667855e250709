import { useState } from 'preact/hooks';
import { newId } from '../../../../../common/ids.ts';
import type { MessageLevel } from '../../../../../common/records/message.ts';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import type { Chat } from '../../../data/chats/chat-store.ts';
import { hasContent } from '../../../data/drafts/draft.ts';
import { draftOf } from '../../../data/drafts/drafts.ts';
import { isSpokenInto } from '../../../voice/dictation/dictation-control.ts';
import { dropTranscribing, showTranscribing } from '../../outbox/transcribing.ts';
import { uploadingNames } from './attach-files.ts';
import { draftProblem } from './draft-problem.ts';
import { scheduleModeOf } from './schedule/schedule-mode.ts';
import { sendComposer } from './send-composer.ts';
import { parseSlash, runSlashCommand } from './slash-commands.ts';

export type Submit = ReturnType<typeof useSubmit>;

/** What Enter, the send button and the send options do with the draft: send it, schedule it, or run its command. */
export function useSubmit(chat: Chat, openModelMenu: () => void) {
  const [busy, run] = useBusyAction();
  /** The schedule bar tells whether its form can be saved. */
  const [schedulable, setSchedulable] = useState(false);
  const scheduling = scheduleModeOf(chat.id) !== undefined;

  function possible(): boolean {
    const draft = draftOf(chat.id);
    if (busy || uploadingNames(chat.id).length > 0 || draftProblem(draft)) return false;
    return (hasContent(draft) || isSpokenInto(chat.id)) && (schedulable || !scheduling);
  }

  function submit(as?: MessageLevel): void {
    if (!possible()) return;
    if (isSpokenInto(chat.id)) void run(() => submitSpoken(as));
    else if (scheduling || command(as)) void run(() => act(as));
    else void act(as);
  }

  const command = (as?: MessageLevel) => (as ? undefined : parseSlash(draftOf(chat.id).text));

  async function act(as?: MessageLevel, id?: string): Promise<void> {
    const slash = command(as);
    if (scheduling) await (await import('./schedule/schedule-message.ts')).scheduleMessage(chat, as);
    else if (slash) await runSlashCommand(slash, chat, openModelMenu);
    else void sendComposer(chat, { as, id });
  }

  /** The line shows while its words are still being heard, and goes out once they have come. */
  async function submitSpoken(as?: MessageLevel): Promise<void> {
    const { awaitDictation, heardSoFar } = await import('../../../voice/dictation/dictation.ts');
    const id = newId('msg');
    const { text, attachments } = draftOf(chat.id);
    if (!scheduling)
      showTranscribing({ id, conversationId: chat.id, body: text.trim(), attachments }, heardSoFar(chat.id));
    try {
      if ((await awaitDictation(chat.id)) && hasContent(draftOf(chat.id))) await act(as, id);
    } finally {
      dropTranscribing(chat.id, id);
    }
  }

  return { possible: possible(), scheduling, submit, setSchedulable };
}
