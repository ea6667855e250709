import { readWaited } from '../chats/written-at.ts';
import { OstrelError } from '../errors.ts';
import { asObject, isGiven, isPlainObject } from '../json.ts';
import type { Message, MessageMeta, Speech } from '../records/message.ts';
import { type DictationMarks, normalizeMarks } from './marks.ts';
import { pastedAfterEdit, pastedIn } from './pasted-text.ts';

export function readSpeechParam(value: unknown): Speech | undefined {
  if (!isGiven(value)) return undefined;
  if (!isPlainObject(value)) throw speechRefusal('{source, live?, cut?}');
  if (value.source !== 'endpoint') throw speechRefusal('source endpoint');
  return { source: 'endpoint', ...(value.live === true && { live: true }), ...(value.cut === true && { cut: true }) };
}

/** The meta of a person's new line; `speech` and `marks` are taken as the client sent them. */
export function personLineMeta(meta: MessageMeta, speech: unknown, body: string, marks: unknown): MessageMeta {
  const spoken = readSpeechParam(speech);
  const valid = normalizeMarks(body, marks);
  const pasted = pastedIn(body, asObject(marks).pasted);
  const waitedMs = readWaited(asObject(marks).waitedMs);
  return {
    ...meta,
    ...(spoken && { via: 'voice', speech: spoken }),
    ...(valid && { marks: valid }),
    ...(pasted.length > 0 && { pasted }),
    ...(waitedMs !== undefined && { waitedMs }),
  };
}

/** Marks are positions in the old body, so they go when it changes. The body itself is the caller's to set. */
export function marksAfterEdit(message: Message, newBody: string, added?: unknown): Message {
  const { marks, pasted: before, ...meta } = message.meta;
  const pasted = pastedAfterEdit(newBody, before, added);
  if (newBody === message.body || (!marks && pasted.length === 0)) return message;
  return { ...message, meta: pasted.length > 0 ? { ...meta, pasted } : meta };
}

/** The marks that agents read on a line spoken as a whole: dictated from its first to its last visible character. */
export function spokenLineMarks(body: string, marks: unknown): DictationMarks | undefined {
  const whole = { start: body.length - body.trimStart().length, end: body.trimEnd().length };
  return normalizeMarks(body, { ...normalizeMarks(body, marks), dictated: [whole] });
}

function speechRefusal(expected: string): OstrelError {
  return new OstrelError('bad_request', `Invalid parameter speech: expected ${expected}.`, {
    details: { param: 'speech', expected },
  });
}
