import { spokenLineMarks } from '../../../../common/dictation/spoken-line.ts';
import { writeDictationMarks } from '../../../../common/dictation/write-dictation-marks.ts';
import { endsPortion, textPortion } from '../../../../common/portion.ts';
import type { Message } from '../../../../common/records/message.ts';
import { escapeLines } from './escape-lines.ts';

export const messageLimit = 6000;
/** For what a person writes to the agent whose turn it is. Beyond it the middle goes: the request may stand last. */
export const personLimit = 100_000;

const appFence = /^[ \t]*(`{3,})app(?![\w-])([^`\n]*)$[\s\S]*?(?:^[ \t]*\1`*[ \t]*$|(?![\s\S]))/gm;

export function bodyText(line: Message, limit: number): string {
  const text = markedBody(line).replace(appFence, (_fence, _marker, attrs) => appLabel(attrs));
  return cutBody(escapeLines(text.trim()), line.seq, limit);
}

/** A person's body with its dictation marks written into it. */
export function markedBody({ authorKind, body, meta }: Message): string {
  if (authorKind !== 'human') return body;
  const spoken = meta.speech || (meta.dictation && !meta.dictation.failed);
  const dictatedWhole = spoken && !meta.call && !meta.speech?.live && !meta.marks?.dictated?.length;
  return writeDictationMarks(body, dictatedWhole ? spokenLineMarks(body, meta.marks) : meta.marks);
}

function appLabel(attrs: string): string {
  const title = /\btitle="([^"]{1,80})"/.exec(attrs)?.[1];
  return title ? `[mini-app "${title}"]` : '[mini-app]';
}

function cutBody(text: string, seq: number, limit: number): string {
  const rest = (left: number) =>
    `${left} characters of #${seq} left out here; chat.read {"seq": ${seq}} shows all of it`;
  return limit === personLimit ? endsPortion(text, [limit / 2, limit / 2], rest) : textPortion(text, limit, rest);
}
