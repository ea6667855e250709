import { useEffect, useLayoutEffect, useRef } from 'preact/hooks';
import { chatsById } from '../../../data/chats/chat-store.ts';
import { newestSeq } from '../../../data/lines/line.ts';
import {
  awaitsFirstPage,
  isFarBack,
  linesOf,
  showLinesAround,
  shownLines,
  startShown,
} from '../../../data/lines/lines-store.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { messageJump } from '../../../foundation/page-signals.ts';
import type { ScrollKeeper } from './scroll-keeper.ts';

interface OpenedChat {
  /** How far the person had read when they opened it. */
  start?: number;
  /** The newest page is being read. */
  loading: boolean;
  /** The line that the person has sent last. */
  sendingId: string;
  rerender(): void;
}

/** A chat opens where its news begins, also pages back, and stays there until the person does something or more is said. */
export function useNews(chatId: string, keeper: ScrollKeeper, { start, loading, sendingId, rerender }: OpenedChat) {
  const opened = useRef<{ start?: number; lastSeq: number; sendingId: string; wasSought: boolean }>({
    lastSeq: 0,
    sendingId: '',
    wasSought: false,
  }).current;
  const isNewlyOpened = opened.start !== start;
  if (isNewlyOpened) {
    Object.assign(opened, { start, lastSeq: chatsById.get(chatId)?.lastSeq ?? 0, wasSought: false });
    keeper.atNews = start !== undefined;
  }
  if (sendingId !== opened.sendingId) {
    keeper.stuck = opened.wasSought = true;
    keeper.atNews = false;
  }
  opened.sendingId = sendingId;
  if (messageJump.value?.conversationId === chatId) opened.wasSought = true;
  const isElsewhere = isFarBack(chatId) || (loading && awaitsFirstPage(chatId));
  const isEarlier = start !== undefined && (shownLines(chatId)[0]?.seq ?? 0) > start + 1 && !startShown(chatId);
  const isSought = isEarlier && !isElsewhere && (keeper.stuck || keeper.atNews) && !opened.wasSought && rpc.isOpen;

  useLayoutEffect(() => {
    // Who watches a chat follows what comes from now on.
    if (!loading && !isFarBack(chatId) && newestSeq(linesOf(chatId)) > opened.lastSeq) keeper.atNews = false;
  });
  useEffect(() => {
    if (!isSought || loading) return undefined;
    let wanted = true;
    showLinesAround(chatId, { beforeSeq: start + 1 }, () => wanted)
      .then(
        () => (keeper.atNews = wanted),
        () => {},
      )
      .finally(() => {
        opened.wasSought = true;
        rerender();
      });
    return () => void (wanted = false);
  }, [isSought, loading]);
  return { isNewlyOpened, isEarlier, isSought, lastSeq: opened.lastSeq };
}
