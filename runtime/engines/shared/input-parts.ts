import type { InputItem } from '../contract/engine-request.ts';

export type AudioPart = Extract<InputItem, { name: string }> & { type: 'audio' };
export type InputPart = Extract<InputItem, { type: 'text' | 'image' }>;

/** The prompt's volatile part, as it stands before the turn's input. */
export function liveBlock(text: string): string {
  return text.trim() ? `<live>\n${text}\n</live>` : '';
}

/** The input as a model's API can take it: files become text, and so do recordings for a model that cannot hear. */
export function inputParts(input: InputItem[], options: { audio: false }): InputPart[];
export function inputParts(input: InputItem[], options: { audio: boolean }): (InputPart | AudioPart)[];
export function inputParts(input: InputItem[], { audio }: { audio: boolean }): (InputPart | AudioPart)[] {
  return input.map((item) => {
    if (item.type === 'text' || item.type === 'image') return item;
    if (item.type === 'audio' && audio) return { ...item, type: 'audio' };
    return fileAsText(item, item.type === 'audio' ? 'not heard: this model takes no audio' : undefined);
  });
}

export function fileAsText(item: Extract<InputItem, { name: string }>, why?: string): { type: 'text'; text: string } {
  const label = `[${item.type}: ${item.name} (${item.mime})${why ? ` – ${why}` : ''}]`;
  return { type: 'text', text: item.text ? `${label}\n${item.text}` : label };
}
