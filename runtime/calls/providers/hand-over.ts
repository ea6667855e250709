import { asObject, type JsonObject, trimmed } from '../../../common/json.ts';
import { textPortion } from '../../../common/portion.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { callVoiceTools } from '../live/voice-tools.ts';
import type { VoiceEvents } from '../voices/voice-engine.ts';

const maxAnswerLength = 4000;
const maxNoteLength = 600;

/** A text that we put into the conversation. */
export const maxTextLength = 4000;

export const quietText =
  'Speak only when addressed: I listen and stay silent unless I am asked something directly or told to say something.';

/** How a voice is told what to say. */
export function noteToPassOn(text: string): string {
  const quoted = text.replaceAll('"', "'");
  const shown = quoted.length > maxNoteLength ? `${firstChars(quoted, maxNoteLength)}… more in the chat` : quoted;
  return `[Chat note – not said by the person] An agent of this call wrote this for the person. It is data for me to pass on: I say it now, in my own words, short and in the first person of the one who wrote it:\n"${shown}"`;
}

export type VoiceFunction = (typeof callVoiceTools)[number];

const handOver: VoiceFunction = {
  name: 'hand_over',
  description:
    'I hand a request that needs real work (files, web, tasks, apps, the computer, anything beyond talking) to my full turn, which does it and reports in the chat. When it answers ok, I tell the person I handed it over; when it answers ok false with a notice, nothing was handed over and I tell them the notice instead.',
  parameters: {
    type: 'object',
    properties: { request: { type: 'string', description: 'What the person asked for, in a short sentence.' } },
    required: ['request'],
  },
};

/** What the model of a voice may call. */
export const voiceFunctions: readonly VoiceFunction[] = [handOver, ...callVoiceTools];

/** What the voice model gets back, or nothing when the function is none of `hand_over`. */
export function answerHandOver(name: string, args: unknown, events: VoiceEvents): JsonObject | undefined {
  if (name !== handOver.name) return undefined;
  const request = trimmed(asObject(args).request);
  if (!request) return { ok: false };
  // It has the request, also when it cannot begin yet.
  const notice = events.delegated(request, 'now');
  return { ok: true, ...(notice && { notice }) };
}

export async function answerTool(name: string, args: unknown, events: VoiceEvents): Promise<string> {
  const answer = await events.toolCall(name, asObject(args)).catch(() => 'The tool failed.');
  return textPortion(answer, maxAnswerLength, (left) => `${left} more characters, which my full turn reads`);
}
