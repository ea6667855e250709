import type { JsonObject } from '../../json.ts';
import type { BlockType } from '../block.ts';
import { yesNoOptions, yesNoWords } from '../catalog/aliases.ts';

/** Fills in what the word for a block's type already says: a "warning" is a callout with that tone. */
export function applyTypeWordDefaults(word: string, type: BlockType, source: JsonObject): void {
  if (type === 'record') {
    const prompted = typeof source.script === 'string' && word !== 'audio_recorder';
    source.mode ??= word === 'teleprompter' || word === 'video' || prompted ? 'video' : 'audio';
  } else if (word === 'warning' || word === 'alert') {
    source.tone ??= 'warning';
  } else if (yesNoWords.includes(word)) {
    source.question ??= source.action ?? source.text ?? source.title;
    source.options ??= yesNoOptions;
  } else if (word === 'image' || word === 'audio') {
    source.kind ??= word;
  }
}
