import { isPlainObject } from '../../../../common/json.ts';
import { localSpeechIds, type SpeechPurpose } from '../../../../common/models/local-speech-models.ts';
import { realtimeUses, voiceEngineChoices } from '../../../../common/settings/choices.ts';
import { settingPatterns } from '../../../../common/settings/patterns.ts';
import {
  asBeforeFreely,
  asBeforeUnless,
  choice,
  expecting,
  isOneOf,
  isWords,
  ownAsBefore,
  ownFreely,
  patterned,
  section,
  sharedFreely,
  toggle,
} from './builders.ts';
import { type KeyDefinition, rejectSetting, type Way } from './definitions.ts';

const maxTerms = 1000;
const maxTermLength = 120;

function localModel<Key extends string>(key: Key, way: Way, about: string, purpose: SpeechPurpose): KeyDefinition<Key> {
  const ids = localSpeechIds(purpose);
  const accepts = (value: unknown) => value === '' || (typeof value === 'string' && ids.includes(value.trim()));
  const check = expecting(`'' or one of ${ids.join(', ')}`, accepts);
  return { key, way, about, type: 'string', options: ['', ...ids], check };
}

function checkVocabulary(value: unknown, path: string): unknown[] {
  if (!Array.isArray(value) || value.length > maxTerms) rejectSetting(path, `a list of up to ${maxTerms} terms`);
  // Earlier versions stored an object for each term.
  const terms = value.map((member) => (isPlainObject(member) ? member.term : member));
  return terms.every(isWords(maxTermLength)) ? terms : rejectSetting(path, `text up to ${maxTermLength} characters`);
}

export const voice = section({
  key: 'voice',
  title: 'Voice – how the agents hear and speak',
  keys: [
    patterned(
      'ttsVoice',
      ownAsBefore,
      'The speaker with which this PC reads aloud',
      settingPatterns.speaker,
      `a speaker number of this PC's voice such as "3", or null. Choose a system voice in Settings › Models on that device`,
      { allowed: 'a speaker number such as "3", or null (the first)' },
    ),
    choice(
      'realtime',
      asBeforeUnless('money', (value) => value === 'auto'),
      'Real-time voices over an API key, which are paid by use: auto = calls may take them, off = never',
      realtimeUses,
      'off',
    ),
    toggle(
      'talker',
      asBeforeFreely,
      "The free voice: a fast model answers in calls that your device hears and reads aloud. Off, the agents' own turns answer, which takes longer; null = on",
    ),
    choice(
      'engine',
      sharedFreely,
      'The voice of calls: auto = the first that can run (a ChatGPT plan you switched on for calls – unofficial –, then an API key engine when realtime is auto and paid use is allowed, then the free voice); or one engine',
      voiceEngineChoices,
      'auto',
    ),
    localModel(
      'localStt',
      ownAsBefore,
      'The model with which this PC turns speech into text; download it in Settings › Models',
      'stt',
    ),
    localModel('localTts', ownAsBefore, 'The model with which this PC speaks; download it in Settings › Models', 'tts'),
    {
      key: 'localTtsSteps',
      way: ownFreely,
      about: "How carefully this PC's voice is made",
      type: 'integer',
      options: [3, 6],
      min: 3,
      max: 6,
      allowed: 'only 3 = faster or 6 = clearer; null = 6',
      check: expecting('3 or 6, or null (the default)', isOneOf([3, 6])),
    },
    {
      key: 'vocabulary',
      way: asBeforeFreely,
      about: 'Names and terms that dictation and calls should spell right; the agents add those they learn',
      type: 'array',
      grows: true,
      allowed: `a list of up to ${maxTerms} terms, each up to ${maxTermLength} characters`,
      default: [],
      schema: { maxItems: maxTerms, items: { type: 'string', minLength: 1, maxLength: maxTermLength } },
      check: checkVocabulary,
    },
  ],
});
