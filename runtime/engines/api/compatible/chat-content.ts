import { stat } from 'node:fs/promises';
import type { JsonObject } from '../../../../common/json.ts';
import { baseType } from '../../../../common/media/mime-type.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { readFile } from '../../../../machine/files/open-file.ts';
import type { EngineRequest } from '../../contract/engine-request.ts';
import { type AudioPart, fileAsText, inputParts } from '../../shared/input-parts.ts';
import { dataUrl, type LoadedPart, loadPart, openingParts } from '../opening-parts.ts';

/** Stands between results and a user message where these may not follow each other. */
export const betweenResultsAndUser = 'I have read the results.';

export const maxAudioBytes = 10 * mebibyte;

/** The content of a turn's first message: one string unless there are media, since many servers take nothing else. */
export async function openingContent(request: EngineRequest, audioAsFile: boolean): Promise<string | JsonObject[]> {
  const loading = openingParts(request, inputParts(request.input, { audio: true })).map(async (part) =>
    part.type === 'audio' ? inputAudio(part, audioAsFile) : [chatPart(await loadPart(part))],
  );
  const parts = (await Promise.all(loading)).flat();
  return parts.every(({ type }) => type === 'text') ? parts.map(({ text }) => text).join('\n\n') : parts;
}

export function chatPart(part: LoadedPart): JsonObject {
  return part.type === 'text'
    ? { type: 'text', text: part.text }
    : { type: 'image_url', image_url: { url: dataUrl(part) } };
}

/** Two user messages in one: a text as long as neither has anything else. */
export function joined(first: unknown, second: string | JsonObject[]): string | unknown[] {
  if (typeof first === 'string' && typeof second === 'string') return `${first}\n\n${second}`;
  return [first, second].flatMap((content) =>
    typeof content === 'string' ? { type: 'text', text: content } : content,
  );
}

export function audioFormat(mime: string, fileName: string): 'wav' | 'mp3' | undefined {
  const type = baseType(mime);
  const name = type === '' || type === 'application/octet-stream' ? fileName.toLowerCase() : '';
  if (/^audio\/(?:wav|x-wav|wave|vnd\.wave)$/.test(type) || name.endsWith('.wav')) return 'wav';
  return /^audio\/(?:mpeg|mp3|mpeg3|x-mpeg-3)$/.test(type) || name.endsWith('.mp3') ? 'mp3' : undefined;
}

async function inputAudio(part: AudioPart, asFile: boolean): Promise<JsonObject[]> {
  const format = audioFormat(part.mime, part.name);
  if (!format) return [fileAsText(part, 'not sent: only WAV and MP3 can be sent')];
  if ((await stat(part.path)).size > maxAudioBytes) return [fileAsText(part, 'not sent: larger than 10 MB')];
  const dataBase64 = await readFile(part.path, 'base64');
  const mime = format === 'mp3' ? 'audio/mpeg' : 'audio/wav';
  const audio = asFile
    ? { type: 'file', file: { filename: part.name, file_data: dataUrl({ mime, dataBase64 }) } }
    : { type: 'input_audio', input_audio: { data: dataBase64, format } };
  return part.text ? [audio, { type: 'text', text: part.text }] : [audio];
}
