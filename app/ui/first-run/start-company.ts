import type { SettingsPatch } from '../../../common/settings/settings.ts';
import { getChat } from '../data/chats/chat-store.ts';
import { takeSettings } from '../data/settings.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { goTo } from '../foundation/routes/router.ts';
import { startSpotlight } from '../tour/spotlight/start-spotlight.tsx';
import { typedEntries } from './about-entries.ts';

/** Saves what the person said, and ends the first run in the Manager's chat. */
export async function startCompany(patch: SettingsPatch): Promise<true> {
  if (Object.keys(patch).length > 0) takeSettings(await rpc.call('settings.update', patch));
  const { conversationId } = await rpc.call('onboarding.start', {});
  await getChat(conversationId).catch(() => {});
  goTo.chat(conversationId);
  typedEntries.value = {};
  void startSpotlight();
  return true;
}
