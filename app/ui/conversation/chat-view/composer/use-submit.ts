import { useState } from 'preact/hooks';
import type { MessageLevel } from '../../../../../common/chats/line-levels.ts';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import type { Chat } from '../../../data/chats/chat-store.ts';
import { hasContent } from '../../../data/drafts/draft.ts';
import { draftOf } from '../../../data/drafts/drafts.ts';
import { composerBusy, speechInto } from '../../../voice/voice-state.ts';
import { uploadsInto } from './attach-files.ts';
import { draftProblem } from './draft-problem.ts';
import { scheduleModeOf } from './schedule/schedule-mode.ts';
import { sendComposer } from './send-composer.ts';
import { parseSlash } from './slash-commands.ts';

export type Submit = ReturnType<typeof useSubmit>;

/** What Enter, the send button and the send options do with the draft: send it, schedule it, or run its command. */
export function useSubmit(chat: Chat, openModelMenu: () => void) {
  const [busy, run] = useBusyAction();
  /** The schedule bar tells whether its form can be saved. */
  const [schedulable, setSchedulable] = useState(false);
  const scheduling = scheduleModeOf(chat.id) !== undefined;

  function possible(): boolean {
    const draft = draftOf(chat.id);
    if (busy || uploadsInto(chat.id).list.value.length > 0 || composerBusy(chat.id) || draftProblem(draft))
      return false;
    return (hasContent(draft) || speechInto(chat.id) !== undefined) && (schedulable || !scheduling);
  }

  function submit(as?: MessageLevel): void {
    if (!possible()) return;
    const command = as ? undefined : parseSlash(draftOf(chat.id).text, chat);
    if (speechInto(chat.id)) void run(async () => (await import('./submit-spoken.ts')).submitSpoken(chat, act, as));
    else if (scheduling || command) void run(() => act(as));
    else void act(as);
  }

  async function act(as?: MessageLevel): Promise<void> {
    const { text } = draftOf(chat.id);
    const command = as ? undefined : parseSlash(text, chat);
    if (command) await (await import('./run-slash-command.ts')).runSlashCommand(command, text, chat, openModelMenu);
    else if (scheduling) await (await import('./schedule/schedule-message.ts')).scheduleMessage(chat, as);
    else void sendComposer(chat, { as });
  }

  return { possible: possible(), scheduling, submit, setSchedulable };
}
