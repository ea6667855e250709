import { withBlockWords } from '../../../../common/blocks/message/block-words.ts';
import { isCallRecord, showsInPreview } from '../../../../common/chats/call-lines.ts';
import { heldStatus } from '../../../../common/org/line-waits.ts';
import { currentChatId } from '../../data/chats/chat-store.ts';
import { hiddenKeys } from '../../data/lines/hidden-keys.ts';
import { isOwnLine, isSettled, type Line, newestSeq } from '../../data/lines/line.ts';
import { lineSummary } from '../../data/lines/line-preview.ts';
import { linesLoaded, linesOf } from '../../data/lines/lines-store.ts';
import { authorName, chatRunAgents } from '../../data/organisation.ts';
import { speakableText } from '../../voice/speech-text/speakable-text.ts';

/** Of the chat on screen: how far it is known, and which of its lines are still being written. */
let known = { chatId: '', seq: 0, writing: new Set<string>() };
let atWork = { chatId: '', names: '' };

/** What others have finished writing in the chat on screen since it was opened. */
export function newLines(): string[] {
  const chatId = currentChatId.value;
  if (!chatId || !linesLoaded(chatId)) return [];
  const lines = linesOf(chatId).filter(isSettled);
  if (known.chatId !== chatId) known = { chatId, seq: newestSeq(lines), writing: new Set() };
  const { seq, writing } = known;
  known.seq = Math.max(seq, newestSeq(lines));
  const finished = lines.filter((line) => {
    if (line.state !== 'streaming') return writing.delete(line.id) || line.seq > seq;
    writing.add(line.id);
    return false;
  });
  return finished.filter((line) => isNews(line) && !isOwnLine(line) && !isCallRecord(line)).map(spokenLine);
}

/** Most status lines are there to be read up. */
function isNews(line: Line): boolean {
  return showsInPreview(line) || line.meta.status?.type === heldStatus;
}

/** Who has begun to work in the chat on screen. */
export function newWork(): string[] {
  const chatId = currentChatId.value ?? '';
  const names = chatRunAgents(chatId).map(authorName).join(', ');
  const isNews = names !== '' && atWork.names === '' && atWork.chatId === chatId;
  atWork = { chatId, names };
  return isNews ? [`${names}: working`] : [];
}

function spokenLine(line: Line): string {
  return `${authorName(line.authorId)}: ${wordsOf(line)}`;
}

function wordsOf(line: Line): string {
  if (line.state === 'failed') return line.meta.error || 'Failed';
  if (line.state === 'stopped') return 'Stopped';
  return speakableText(withBlockWords(hiddenKeys(line).masked)) || lineSummary(line, 160);
}
