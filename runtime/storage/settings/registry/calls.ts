import { isPlainObject } from '../../../../common/json.ts';
import { floorModes, ringModes, ringNights } from '../../../../common/settings/choices.ts';
import {
  choice,
  expecting,
  group,
  isOneOf,
  isWords,
  list,
  ownFreely,
  section,
  sharedFreely,
  staysFreely,
  toggle,
  wholeNumber,
} from './builders.ts';
import { type KeyDefinition, rejectSetting, type Way } from './definitions.ts';

const maxDevices = 50;
const maxDeviceIdLength = 120;
const ringMap = `{ "<device id>": "sound" | "display" | "never" } for up to ${maxDevices} devices`;

function isRingMap(value: unknown): boolean {
  if (!isPlainObject(value)) return false;
  const entries = Object.entries(value);
  return (
    entries.length <= maxDevices &&
    entries.every(([id, mode]) => id !== '' && id.length <= maxDeviceIdLength && isOneOf(ringModes)(mode))
  );
}

function wordList<Key extends string>(key: Key, way: Way, about: string): KeyDefinition<Key> {
  return list(
    key,
    way,
    about,
    {
      maxItems: 40,
      expected: 'a list of up to 40 words, each up to 40 characters',
      grows: false,
      accepts: isWords(40),
      items: { minLength: 1, maxLength: 40 },
    },
    {
      allowed:
        'a list of up to 40 words or phrases, each up to 40 characters, or null (the built-in German and English words)',
    },
  );
}

export const calls = section({
  key: 'calls',
  title: 'Calls – ringing, stop words and connecting other apps',
  optional: true,
  keys: [
    {
      key: 'devices',
      way: sharedFreely,
      about:
        'How each device may ring when an agent calls, by device id: sound, display (no sound, no vibration) or never; unset = phones with sound, PCs with sound by day',
      type: 'object',
      allowed: `${ringMap}, or null (the defaults)`,
      schema: { maxProperties: maxDevices, additionalProperties: { type: 'string', enum: ringModes } },
      check: expecting(ringMap, isRingMap),
    },
    choice(
      'ringNight',
      ownFreely,
      'At night (notifications.quietHours, else 22:00–07:00): display = every ring without sound, phone-sound = phones may ring with sound for urgent calls',
      ringNights,
      'display',
    ),
    wordList(
      'stopWords',
      sharedFreely,
      `Words that stop the agents' work in a call: "stop" at the start of what you say; "stop" or a phrase such as "hör auf" as a clause of its own; other single words when you say nothing else`,
    ),
    wordList('resumeWords', sharedFreely, 'Words that let the agents go on after a stop, when they are all you say'),
    toggle(
      'audioPort',
      staysFreely,
      "The Audio Port: other apps on this PC (127.0.0.1 only, with a token) can send and hear a call's audio",
      false,
    ),
    wholeNumber('audioPortNumber', staysFreely, 'Port of the Audio Port', {
      min: 1024,
      max: 65535,
      allowed: 'null = a free port',
    }),
    group(
      'floor',
      sharedFreely,
      'Turn-taking in calls with several agents',
      (way) => [
        choice(
          'mode',
          way,
          'on: everyone sees who speaks and who wants to, and a waiting agent speaks when the floor is free',
          floorModes,
          'off',
        ),
      ],
      (value, path, names) =>
        isPlainObject(value) && Object.keys(value).every((key) => names.includes(key))
          ? value
          : rejectSetting(path, `an object with ${names.join(' or ')}`),
    ),
  ],
});
