import type { InputItem } from '../../../engines/contract/engine-request.ts';
import { inputParts } from '../../../engines/shared/input-parts.ts';
import type { Services } from '../../../services.ts';
import type { ItemKind } from '../context-item.ts';
import type { Wording } from '../thread-store.ts';

/** A stretch of input that folds on its own: a chat line, a note or a file. */
export interface Piece extends Wording {
  kind: ItemKind;
  text: string;
  ref?: string;
}

// A line's body cannot forge these: its own lines that look like a header are escaped.
const beforeHeader = /(?=^\[\S+ [^\]\n]* #\d+(?: · [^\]\n]*)?\] )/m;
const header = /^\[(\S+) [^\]\n]* #(\d+)(?: · [^\]\n]*)?\] /;

/** The pieces of a text give that text again when they are joined, to the byte. */
export function inputPieces(services: Services, input: InputItem): Piece[] {
  const [part] = inputParts([input], { audio: false });
  if (part?.type !== 'text') return [{ kind: 'message', text: '[an image, shown only in its turn]', opens: 'part' }];
  if (!part.text.trim()) return [];
  if (input.type !== 'text') return [{ kind: 'file', text: part.text, opens: 'part' }];
  return part.text.split(beforeHeader).map((text, index) => ({
    kind: 'message',
    text,
    ref: lineRef(services, text),
    opens: index === 0 ? 'part' : undefined,
  }));
}

/** Who said a chat line, where and when, as it stands before the line's text. */
export function headerOf(text: string): string {
  return header.exec(text)?.[0] ?? '';
}

function lineRef({ chats }: Services, text: string): string | undefined {
  const [, chatId, seq] = header.exec(text) ?? [];
  const [line] = chatId && chats.get(chatId) ? chats.messages(chatId, { afterSeq: Number(seq) - 1, limit: 1 }) : [];
  return line?.seq === Number(seq) ? `msg:${line.id}` : undefined;
}
