import type { Agent } from '../../../common/records/agent.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { runOrNotify, showToast } from '../controls/notices/toasts.ts';
import { upsertChat } from '../data/chats/chat-store.ts';
import { draftOf, updateDraft } from '../data/drafts/drafts.ts';
import { ownManager } from '../data/own-manager.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { goTo } from '../foundation/routes/router.ts';

export const setupPrompt = 'Help me set up an agent or import a team. I want to: ';
export const duplicatePrompt = ({ name }: Pick<Agent, 'name'>) => `Duplicate ${name}`;
export const changeManagerPrompt = ({ name }: Pick<Agent, 'name'>) => `Change who ${name} reports to. New manager: `;
export const connectCalendarPrompt = 'Connect a calendar to my Tasks page (Google Calendar or a calendar link): ';
export const reconnectCalendarPrompt = ({ label }: { label: string }) =>
  `Reconnect the calendar "${label}" to the Tasks page. `;

/** Opens the Manager's chat with the prompt below whatever its composer holds. Nothing is sent. */
export async function askManager(prompt: string): Promise<void> {
  const manager = ownManager.value;
  if (!manager)
    return showToast({ title: 'No Manager yet', body: 'Hire a Manager first, then ask it to set this up.' });
  await runOrNotify(async () => {
    const { id } = upsertChat(await rpc.call('chats.direct', { memberId: manager.id }));
    updateDraft(id, { text: presentTexts([draftOf(id).text.trimEnd(), prompt]).join('\n') });
    goTo.chat(id);
  }, 'Could not open the chat');
}
