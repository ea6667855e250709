import { isPlainObject, tryParseJson } from '../../../common/json.ts';
import type { SpeechSource } from '../../visibility/whose-voice.ts';

const mostChars = 2000;
const id = /^[\w.:-]{1,128}$/;
const source = /^(person|app:[\w .-]{1,40}|caller:[\w .+()-]{1,40})$/;

export type PortSource = Exclude<SpeechSource, 'person-mic'>;

export interface AttachFrame {
  t: 'attach';
  chatId?: string;
  callId?: string;
  source: PortSource;
}

export type ControlFrame = AttachFrame | { t: 'mute'; on: boolean } | { t: 'end' };

/** What a program wants, or why that is nothing. */
export function parseControlFrame(text: string): ControlFrame | string {
  if (text.length > mostChars) return 'Control frames are at most 2000 characters.';
  const frame = tryParseJson(text);
  if (frame === undefined) return 'A text frame must be JSON.';
  if (!isPlainObject(frame)) return 'A control frame is a JSON object.';
  if (frame.t === 'end') return { t: 'end' };
  if (frame.t === 'mute')
    return typeof frame.on === 'boolean' ? { t: 'mute', on: frame.on } : 'mute needs on: true or false.';
  if (frame.t !== 'attach') return 'Unknown frame: t is attach, mute or end.';

  const { chatId, callId, source: given = 'app:port' } = frame;
  if ((typeof chatId === 'string') === (typeof callId === 'string'))
    return 'attach needs chatId or callId (one of them).';
  const place = typeof chatId === 'string' ? { chatId } : { callId: String(callId) };
  if (!Object.values(place).every((value) => id.test(value))) return 'attach: invalid chatId or callId.';
  if (typeof given !== 'string' || !source.test(given))
    return 'attach: source is person, app:<name> or caller:<label>.';
  return { t: 'attach', ...place, source: given as PortSource };
}
