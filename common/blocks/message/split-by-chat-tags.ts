import { type IndexedBlock, plainTextOf } from './message-blocks.ts';
import { splitMessageParts } from './split-message-parts.ts';

export interface ChatTagGroup {
  text: string[];
  asks: IndexedBlock[];
}

const chatTag = /(<chat[^>]*>|<\/chat>)/i;

/** An answer's texts and blocks by the `<chat>` tag they stand in; the first group is what stands in none. */
export function splitByChatTags(text: string): ChatTagGroup[] {
  const outside: ChatTagGroup = { text: [], asks: [] };
  const groups = [outside];
  let current = outside;
  for (const part of splitMessageParts(text)) {
    if (part.kind === 'ui' && part.result.ok) current.asks.push({ index: part.index, block: part.result.block });
    if (part.kind === 'code') current.text.push(plainTextOf(part));
    if (part.kind !== 'markdown') continue;
    for (const [place, piece] of textsAndTags(part.text).entries()) {
      if (place % 2 === 0) {
        if (piece.trim()) current.text.push(piece.trim());
      } else if (piece.startsWith('</')) {
        current = outside;
      } else {
        current = { text: [], asks: [] };
        groups.push(current);
      }
    }
  }
  return groups;
}

/** Texts at the even places, tags between them. */
function textsAndTags(markdown: string): string[] {
  // Behind the last ">" every "<chat" would be searched to the end in vain.
  const tagsEnd = markdown.lastIndexOf('>') + 1;
  const pieces = markdown.slice(0, tagsEnd).split(chatTag);
  return [...pieces.slice(0, -1), pieces.at(-1) + markdown.slice(tagsEnd)];
}
