// The forms in which services want the thoughts behind a model's calls back.
import { asText, type JsonObject } from '../../../../common/json.ts';
import type { Keepsake } from '../../contract/engine-request.ts';

type KeptFields = Omit<Keepsake, 'by'>;

/** An answer with calls, and what the service sent along. */
export interface ThoughtfulAnswer {
  thought: string;
  /** OpenRouter's form of the thoughts. */
  details: JsonObject[];
  /** `extra` hangs on the call. */
  calls: { id: string; extra?: JsonObject }[];
}

export interface ThoughtForm {
  /** What goes back with an answer that has calls; nothing when the service sent nothing of the kind. */
  keep(answer: ThoughtfulAnswer): KeptFields | undefined;
  /** Goes with calls that the service did not make itself, where it demands something. */
  standIn?(calls: { id: string }[], model: string): KeptFields | undefined;
}

/** Google's documented value for a call of another model. */
const unsigned = 'skip_thought_signature_validator';
const needsSignature = /(?:^|\/)gemini-(?:[3-9]|\d\d)/;

/** A field of each message. An empty one counts as missing in places, so no thought is a blank. */
export const reasoningContent: ThoughtForm = {
  keep: ({ thought }) => ({ message: { reasoning_content: thought || ' ' }, chars: thought.length }),
  standIn: () => ({ message: { reasoning_content: ' ' } }),
};

/** A field of the calls. Parallel ones have it only on the first. */
export const callSignatures: ThoughtForm = {
  keep({ calls }) {
    const signed = calls.flatMap(({ id, extra }) => (extra ? [[id, { extra_content: extra }] as const] : []));
    return signed.length > 0 ? { calls: Object.fromEntries(signed) } : undefined;
  },
  standIn([first], model) {
    if (!first || !needsSignature.test(model)) return undefined;
    return { calls: { [first.id]: { extra_content: { google: { thought_signature: unsigned } } } } };
  },
};

/** OpenRouter's own form for the thoughts of all makers. */
export const reasoningDetails: ThoughtForm = {
  keep({ details }) {
    if (details.length === 0) return undefined;
    const chars = details.reduce((sum, { text, summary }) => sum + asText(text).length + asText(summary).length, 0);
    return { message: { reasoning_details: details }, chars };
  },
  standIn([first], model) {
    if (!first || !needsSignature.test(model)) return undefined;
    const detail = { type: 'reasoning.encrypted', data: unsigned, id: first.id, format: 'google-gemini-v1', index: 0 };
    return { message: { reasoning_details: [detail] } };
  },
};

/** Adds a streamed piece of OpenRouter's details: texts come in many, all of one index. */
export function addDetail(details: JsonObject[], piece: JsonObject): void {
  const last = details.at(-1);
  const field = piece.type === 'reasoning.text' ? 'text' : piece.type === 'reasoning.summary' ? 'summary' : undefined;
  if (!last || !field || last.type !== piece.type || last.index !== piece.index) details.push({ ...piece });
  else Object.assign(last, piece, { [field]: asText(last[field]) + asText(piece[field]) });
}
