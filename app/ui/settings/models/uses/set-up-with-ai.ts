import { topManager } from '../../../../../common/org/top-manager.ts';
import { showToast } from '../../../controls/notices/toasts.ts';
import { upsertChat } from '../../../data/chats/chat-store.ts';
import { draftOf, updateDraft } from '../../../data/drafts/drafts.ts';
import { agentList } from '../../../data/organisation.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { goTo } from '../../../foundation/routes/router.ts';

/** Opens the Manager's chat with the request ready to send. */
export async function setUpWithAi(useLabel: string): Promise<void> {
  const manager = topManager(agentList.value);
  if (!manager)
    return showToast({ title: 'No Manager yet', body: 'Hire a Manager first, then ask it to set this up.' });
  const { id } = upsertChat(await rpc.call('chats.direct', { memberId: manager.id }));
  const request = `Set up ${useLabel}: connect a provider or choose a model for it.`;
  updateDraft(id, { text: [draftOf(id).text.trimEnd(), request].filter(Boolean).join('\n') });
  goTo.chat(id);
}
