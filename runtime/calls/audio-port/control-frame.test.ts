import { expect, test } from 'vitest';
import { parseControlFrame } from './control-frame.ts';

test.each([
  ['{"t":"attach","chatId":"1.1.5"}', { t: 'attach', chatId: '1.1.5', source: 'app:port' }],
  ['{"t":"attach","callId":"call_x","source":"caller:+49 (30) 1"}', { t: 'attach', source: 'caller:+49 (30) 1' }],
  [`{"t":"end"${' '.repeat(1990)}}`, 'Control frames are at most 2000 characters.'],
  ['hello', 'A text frame must be JSON.'],
  ['["end"]', 'A control frame is a JSON object.'],
  ['{"t":"mute","on":"yes"}', 'mute needs on: true or false.'],
  ['{"t":"move"}', 'Unknown frame: t is attach, mute or end.'],
  ['{"t":"attach","chatId":"1","callId":"c"}', 'attach needs chatId or callId (one of them).'],
  ['{"t":"attach","chatId":"../1"}', 'attach: invalid chatId or callId.'],
  ['{"t":"attach","chatId":"1","source":"person-mic"}', 'attach: source is person, app:<name> or caller:<label>.'],
])('%s', (text, meaning) => {
  const frame = parseControlFrame(text);
  if (typeof meaning === 'string') expect(frame).toBe(meaning);
  else expect(frame).toMatchObject(meaning);
});
