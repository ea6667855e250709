// Everything of the page that a spoken line passes through, without its views.

import type { MessageLevel } from '../../../common/chats/line-levels.ts';
import { takeUpLeft } from '../boot/take-up-left.ts';
import { sendComposer } from '../conversation/chat-view/composer/send-composer.ts';
import { submitSpoken } from '../conversation/chat-view/composer/submit-spoken.ts';
import { startOutbox } from '../conversation/outbox/message-outbox.ts';
import { chatsById } from '../data/chats/chat-store.ts';
import { hasContent } from '../data/drafts/draft.ts';
import { draftOf, followServerDrafts, updateDraft } from '../data/drafts/drafts.ts';
import { loadLinesOnce, putLine } from '../data/lines/lines-store.ts';
import { loadAll } from '../data/load/load-all.ts';
import { rpc } from '../foundation/link/rpc.ts';
import type { Link, RpcClient } from '../foundation/link/rpc-client.ts';
import { cancelDictation, startDictation, stopDictation } from './dictation/dictation.ts';
import { cancelTranscription } from './dictation/transcriptions.ts';
import { type OpenMicrophone, openRecordingInput } from './sound/recording-input.ts';
import { takeDeps } from './takes/page-takes.ts';
import type { Cutter } from './takes/take.ts';
import { dictatingChat, speechInto, startingDictation } from './voice-state.ts';

const wholePage = {
  start(openLink: (client: RpcClient) => Promise<Link>, openMicrophone: OpenMicrophone, cutter: () => Cutter): void {
    takeDeps.openMicrophone = (onSamples, onLost) => openRecordingInput(onSamples, openMicrophone, onLost);
    takeDeps.cutter = cutter;
    rpc.onOpen(async () => {
      await loadAll();
      // A composer stands below its chat's lines.
      for (const { id } of chatsById.list.peek()) await loadLinesOnce(id).catch(() => {});
    });
    rpc.on('draft.replaced', () => followServerDrafts().catch(() => {}));
    rpc.on('message.created', (line) => putLine(line, { create: true }));
    void startOutbox().then(takeUpLeft);
    void rpc.start(openLink);
  },
  async dictate(chatId: string): Promise<void> {
    if (startingDictation.peek()) return;
    void stopDictation();
    const { length } = draftOf(chatId).text;
    await startDictation(chatId, { start: length, end: length, focused: false });
  },
  stop: stopDictation,
  cancel(chatId: string): void {
    const state = speechInto(chatId);
    if (state === 'transcribing') cancelTranscription(chatId);
    else if (state) cancelDictation();
  },
  async send(chatId: string): Promise<void> {
    const chat = chatsById.peek(chatId);
    if (!chat) return;
    const act = async (as?: MessageLevel) => void sendComposer(chat, { as });
    if (speechInto(chatId)) await submitSpoken(chat, act);
    else if (hasContent(draftOf(chatId))) await act();
  },
  draftOf,
  updateDraft,
  speechInto,
  speakingInto: () => dictatingChat.peek(),
  ready: () => chatsById.list.peek().length > 0,
};

export type WholePage = typeof wholePage;

Object.assign(globalThis, { wholePage });
