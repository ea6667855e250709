import { signal } from '@preact/signals';
import { clamp } from '../../../common/clamp.ts';
import { asNumber, asText, type JsonObject } from '../../../common/json.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { startPhoneBubble } from '../bubble/phone-bubble.tsx';
import { registerLayer } from '../controls/layers/layers.ts';
import { addNoticeProvider, noticePriority, type StatusNotice } from '../controls/notices/notices.ts';
import { draftOf, updateDraft } from '../data/drafts/drafts.ts';
import { keepOfflineSnapshot } from '../data/offline/keep-offline-snapshot.ts';
import { restoreOffline } from '../data/offline/restore-offline.ts';
import { startReplica } from '../data/replica/start-replica.ts';
import { onNative, startNativePort } from '../foundation/link/native/native-port.ts';
import { openNativeLink } from '../foundation/link/native/open-native-link.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { activeChatId, navigate } from '../foundation/routes/router.ts';
import { tellPhoneOfVoice } from '../voice/host/tell-phone.ts';
import { pastePicture } from './paste-picture.ts';
import { wirePhoneHost } from './wire-phone-host.ts';

const pending = signal<Share | null>(null);

/** All that only the Android app needs. */
export async function startPhone(): Promise<void> {
  startNativePort();
  wirePhoneHost();
  wireShares();
  startPhoneBubble();
  tellPhoneOfVoice();
  onNative('paste', pastePicture);
  const hasReplica = await startReplica().catch((error) => console.error('[local] the store could not be read', error));
  if (!hasReplica) await restoreOffline();
  keepOfflineSnapshot(!hasReplica);
  void rpc.start(openNativeLink);
}

// What another app shared has no chat yet: it waits until the person has picked one.

interface Share {
  text: string;
  files: number;
  /** Once one was picked. */
  chat?: string;
}

function wireShares(): void {
  onNative('share', takeShare);
  activeChatId.subscribe((chatId) => chatId && applyShare(chatId));
  addNoticeProvider(shareNotice);
  registerLayer({ open: () => pending.peek() !== null, close: dismiss });
}

function takeShare(message: JsonObject): void {
  const text = asText(message.text).trim();
  const files = clamp(Math.floor(asNumber(message.files) ?? 0), 0, 100);
  if (!text && files === 0) return;
  navigate({ view: 'chats' });
  pending.value = { text, files };
}

function applyShare(chat: string): void {
  const share = pending.peek();
  if (!share) return;
  if (share.text) updateDraft(chat, { text: presentTexts([draftOf(chat).text.trimEnd(), share.text]).join('\n\n') });
  pending.value = share.files > 0 ? { text: '', files: share.files, chat } : null;
}

function shareNotice(): StatusNotice | undefined {
  if (!pending.value) return undefined;
  const { files, chat } = pending.value;
  const what = ['the text', 'the file'][files] ?? `${files} files`;
  return {
    id: 'share',
    tone: 'info',
    priority: noticePriority.workStop,
    text: chat ? `Attach ${what} here` : `Pick a chat for ${what}`,
    actions: [...(chat ? [{ label: 'Attach', run: attach, primary: true }] : []), { label: 'Cancel', run: dismiss }],
  };
}

/** The host answers the composer's file chooser with the shared files. */
function attach(): void {
  dismiss();
  document.querySelector<HTMLElement>('.chat-foot input[type="file"]:not([accept])')?.click();
}

function dismiss(): void {
  pending.value = null;
}
