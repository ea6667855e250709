import { readFile } from '../../../machine/files/open-file.ts';
import type { EngineRequest } from '../contract/engine-request.ts';
import { type InputPart, liveBlock } from '../shared/input-parts.ts';
import type { InlineImage } from '../shared/tool-calls.ts';

export type LoadedPart = { type: 'text'; text: string } | ({ type: 'image' } & InlineImage);

/** The parts of a turn's first message. The volatile prompt stands here, behind all that the provider may cache. */
export function openingParts<Part extends { type: string; text?: string }>(
  { system }: EngineRequest,
  input: Part[],
): (Part | { type: 'text'; text: string })[] {
  // Providers refuse an empty text part.
  const parts = [{ type: 'text' as const, text: liveBlock(system.volatile) }, ...input].filter(
    (part) => part.type !== 'text' || part.text?.trim(),
  );
  return parts.length > 0 ? parts : [{ type: 'text', text: '(continue)' }];
}

export async function loadPart(part: InputPart): Promise<LoadedPart> {
  if (part.type === 'text') return part;
  return { type: 'image', mime: part.mime, dataBase64: await readFile(part.path, 'base64') };
}

export function dataUrl({ mime, dataBase64 }: InlineImage): string {
  return `data:${mime};base64,${dataBase64}`;
}
