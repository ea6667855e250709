import { lastChars, oneLine } from '../../../../common/text/cut-text.ts';
import type { VoiceConfig } from '../../voices/voice-engine.ts';

const maxHistoryLength = 6000;

export function liveInstructions({ instructions, context, vocabulary, history }: VoiceConfig): string {
  const lines = history.map(({ role, text }) => `${role === 'user' ? 'Person' : 'You'}: ${oneLine(text)}`);
  while (lines.length > 1 && lines.join('\n').length > maxHistoryLength) lines.shift();
  const parts = [
    instructions.trim(),
    context && `## Context\n${context}`,
    vocabulary && `## Words and names to spell this way\n${vocabulary}`,
    lines.length > 0 && `## The chat so far (oldest first)\n${lastChars(lines.join('\n'), maxHistoryLength)}`,
  ];
  return parts.filter(Boolean).join('\n\n');
}

/** Pieces of at most so many bytes. A word stays whole when a blank lies in the second half of its piece. */
export function splitByBytes(text: string, maxBytes: number): string[] {
  const pieces: string[] = [];
  let piece = '';
  let bytes = 0;
  for (const char of text) {
    const size = Buffer.byteLength(char);
    if (bytes + size > maxBytes) {
      const blank = piece.lastIndexOf(' ') + 1;
      const end = blank > piece.length / 2 ? blank : piece.length;
      pieces.push(piece.slice(0, end));
      piece = piece.slice(end);
      bytes = Buffer.byteLength(piece);
    }
    piece += char;
    bytes += size;
  }
  return piece ? [...pieces, piece] : pieces;
}
