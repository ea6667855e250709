import { runOrNotify, showToast } from '../../controls/notices/toasts.ts';
import { currentChatId } from '../../data/chats/chat-store.ts';
import { uploadAttachment } from '../../data/files/upload-file.ts';
import { tabAddress } from '../tabs/tab-titles.ts';
import { type WebsiteHere, windowBrowser } from '../websites/websites-here.ts';
import { addToMessage } from './add-to-message.ts';
import { blobOfDataUrl, siteName } from './picture-file.ts';

/** The website's address and what it shows go into the open chat's message. */
export async function sendPageToChat(tab: WebsiteHere): Promise<void> {
  const address = tabAddress(tab);
  const conversationId = currentChatId.peek();
  if (!address) return;
  if (!conversationId) return showToast({ title: 'Open a chat to send the page to' });
  await runOrNotify(async () => {
    const picture = await pictureOf(tab.tab, `${siteName(address)}.jpg`, conversationId).catch(() => undefined);
    addToMessage(conversationId, address, picture && [picture]);
  });
}

async function pictureOf(id: string, name: string, conversationId: string) {
  const taken = await windowBrowser?.capture(id);
  return taken && uploadAttachment(blobOfDataUrl(taken.dataUrl), name, { conversationId });
}
